import type { Dialogs, MainWindow } from '../host/application-host';
import { backgroundFormats, type CodeAppearance, defaultCodeAppearance } from '../shared/code-appearance';
import type { Preferences, PreferencesChange } from '../shared/preferences';
import type { CodeBackgroundFiles, ImportedBackground } from './background-files';

export interface CodeBackgroundsOptions {
  files: Pick<CodeBackgroundFiles, 'import' | 'remove'>;
  preferences: () => Preferences;
  setPreferences: (change: PreferencesChange) => Promise<Preferences>;
  dialogs: Pick<Dialogs, 'choose'>;
  /** The main window while it lives. */
  window: () => MainWindow | undefined;
}
/** Answers `prefs:importCodeBackground` and `prefs:resetCodeAppearance`; one imported background is kept. */
export interface CodeBackgrounds {
  importBackground(): Promise<CodeAppearance | null>;
  resetAppearance(): Promise<CodeAppearance>;
}

const FILTER = { name: 'Images and videos', extensions: backgroundFormats };

export function createCodeBackgrounds(options: CodeBackgroundsOptions): CodeBackgrounds {
  const { files, preferences, setPreferences, dialogs, window } = options;
  const current = () => preferences().codeAppearance;

  async function save(codeAppearance: Partial<CodeAppearance>): Promise<CodeAppearance> {
    return (await setPreferences({ codeAppearance })).codeAppearance;
  }
  /** A file that stays behind is harmless. */
  const remove = (asset: ImportedBackground | null) => asset && files.remove(asset).catch(() => {});

  return {
    async importBackground() {
      const owner = window();
      const source = owner && (await dialogs.choose(owner, { kind: 'file', filter: FILTER }));
      if (!source) return null;
      const imported = await files.import(source);
      const before = current();
      try {
        const saved = await save({ background: 'custom', imported });
        void remove(before.imported);
        return saved;
      } catch (error) {
        await save(before).catch(() => {});
        await remove(imported);
        throw error;
      }
    },
    async resetAppearance() {
      const { imported } = current();
      const saved = await save(defaultCodeAppearance);
      void remove(imported);
      return saved;
    },
  };
}
