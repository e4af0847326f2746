import { desktop } from '@varnok/shell/bridge';
import { useNewest } from '@varnok/shell/lib/newest';
import { useCallback, useEffect, useMemo, useState } from 'react';
import type { Draft } from '../drafts/draft';
import type { ComposerValue, TokenBlock } from '../message/composer-value';
import { useFileAnswer } from '../records/code-queries';
import { mayTakeKeyboard } from './dock-place';
import type { ComposerTrigger } from './editor/trigger';
import {
  commandOptions,
  commandSections,
  isCanvasOnly,
  type MentionOption,
  type MentionSection,
  mentionSections,
  type NamedCanvas,
  NO_COMMANDS,
  skillSections,
} from './mention-rows';
import type { SlashCommand } from './slash-commands';
import { useConnectedApps, useSkills } from './use-code-lists';

interface MentionScope {
  folder: string;
  canvasFolder: string;
  hasProject: boolean;
  /** The draft can hold canvases. */
  hasCanvases: boolean;
  activeCanvas: NamedCanvas | undefined;
  openFiles: readonly string[];
  blocks: readonly TokenBlock[];
  commands: readonly SlashCommand[];
  computer: boolean;
  choose: (option: MentionOption, query: ComposerTrigger) => void;
  draft: Pick<Draft, 'read' | 'editor'>;
  submit: () => void;
}

/** The first row, chosen before it was there. It counts once it is, and the user may write on until then. */
interface EarlyChoice {
  query: ComposerTrigger;
  /** The key that was pressed last, and the draft at that moment. */
  key: string;
  written: ComposerValue;
  /** Whether that draft is sent, unless it was changed since: with the row, or only if there is none. */
  sends: 'with row' | 'without row' | undefined;
}

/** What the pop-up offers for the text being typed, and the keys that go through it. */
export function useMentions(scope: MentionScope) {
  const { choose, submit } = scope;
  const { read, editor } = scope.draft;
  const [query, setQuery] = useState<ComposerTrigger | null>(null);
  const [dismissed, setDismissed] = useState<string>();
  const [highlight, setHighlight] = useState({ key: '', at: 0 });
  const [early, setEarly] = useState<EarlyChoice>();
  const active = early?.query ?? (queryKey(query) === dismissed ? null : query);
  const key = queryKey(active);
  const offer = useOffer(scope, active);

  const at = highlight.key === key ? highlight.at : 0;
  const current = offer.options[at] ?? offer.options[0];

  const report = useCallback((next: ComposerTrigger | null) => {
    setQuery((last) => (queryKey(last) === queryKey(next) ? last : next));
    if (!next) setDismissed(undefined);
  }, []);

  const pick = useCallback(
    (option: MentionOption) => {
      if (!active) return;
      setEarly(undefined);
      setQuery(null);
      choose(option, active);
    },
    [active, choose],
  );

  const answered = useNewest(({ query: { trigger, text, at }, written, sends }: EarlyChoice) => {
    const draft = read();
    const row = draft.text.startsWith(trigger + text, at) ? current : undefined;
    // It would take the keyboard away.
    if (row && !mayTakeKeyboard()) return;
    if (row) pick(row);
    if (draft === written && (sends === 'with row' || (sends && !row))) submit();
  });
  useEffect(() => {
    if (!early || offer.isWaiting) return;
    setEarly(undefined);
    answered()(early);
  }, [offer, early, answered]);

  const state = useNewest({ key, at, current, offer, active, early });
  /** Takes Enter or Tab before the rows are there. Answers false when the words are meant as they stand. */
  const chooseEarly = useCallback(
    (pressed: string): boolean => {
      const first = state().early;
      const here = editor()?.query();
      const written = read();
      const chosen = first?.query ?? here;
      if (!chosen || (first?.key === pressed && first.written === written)) {
        setEarly(undefined);
        return false;
      }
      // On another mention Enter sends nothing.
      const isSending = pressed === 'Enter' && (!here || here.at === chosen.at);
      const sends = first ? 'with row' : 'without row';
      setEarly({ query: chosen, key: pressed, written, sends: isSending ? sends : undefined });
      return true;
    },
    [state, editor, read],
  );
  /** Answers whether the pop-up took the key. */
  const takeKey = useCallback(
    (event: KeyboardEvent): boolean => {
      const { key: shownKey, at: from, current: chosen, offer: offered, active: shown, early: pressed } = state();
      const count = offered.options.length;
      const chooses = !event.shiftKey && (event.key === 'Enter' || event.key === 'Tab');
      if (event.key === 'Escape') setEarly(undefined);
      if (!shown || event.isComposing) return false;
      if (chooses && (pressed || offered.isWaiting)) {
        if (!chooseEarly(event.key)) return false;
      } else if (count === 0 && !offered.hasHint) {
        return false;
      } else if (event.key === 'Escape') {
        setDismissed(shownKey);
      } else if (count > 0 && (event.key === 'ArrowDown' || event.key === 'ArrowUp')) {
        setHighlight({ key: shownKey, at: (from + (event.key === 'ArrowDown' ? 1 : count - 1)) % count });
      } else if (chooses && chosen) {
        pick(chosen);
      } else {
        return false;
      }
      event.preventDefault();
      return true;
    },
    [state, chooseEarly, pick],
  );

  const popup = active && offer.sections.length > 0 ? { trigger: active.trigger, sections: offer.sections } : undefined;
  return { report, takeKey, pick, popup, active: popup && current?.key };
}

function queryKey(query: ComposerTrigger | null): string {
  return query ? query.trigger + query.text : '';
}

interface Offer {
  sections: MentionSection[];
  /** In the order of the keys. */
  options: MentionOption[];
  hasHint: boolean;
  /** What is offered fits an earlier text. */
  isWaiting: boolean;
}

const OFFERED_FILES = 12;
const NOTHING: Offer = { sections: [], options: [], hasHint: false, isWaiting: false };

function useOffer(scope: MentionScope, query: ComposerTrigger | null): Offer {
  const { folder, canvasFolder, hasProject, hasCanvases, activeCanvas, openFiles, blocks, commands, computer } = scope;
  const trigger = query?.trigger;
  const text = query?.text ?? '';
  const search = text.toLowerCase();
  const isMention = trigger === '@';
  const canvasOnly = isMention && isCanvasOnly(search, hasCanvases);

  const fileQuery = isMention && !canvasOnly && text !== '' ? text : undefined;
  const files = useFileAnswer(folder, fileQuery);
  const skills = useSkills(folder, trigger === '$');
  const apps = useConnectedApps(folder, isMention && !canvasOnly);
  const listed = useCanvasList(canvasFolder, isMention && hasProject);
  const isWaiting = files.query !== fileQuery || (trigger === '$' && skills === undefined);

  return useMemo(() => {
    if (trigger === undefined) return NOTHING;
    if (trigger === '/' && search === '' && commands.length === 0) {
      return { ...NOTHING, sections: [NO_COMMANDS], hasHint: true };
    }
    if (trigger === '/') {
      const options = commandOptions(search, commands);
      return { ...NOTHING, options, sections: commandSections(options) };
    }
    const sections =
      trigger === '$'
        ? skillSections(search, skills)
        : mentionSections({
            search,
            folder,
            openFiles,
            matches: files.matches.slice(0, OFFERED_FILES),
            canvases: hasCanvases ? { active: activeCanvas, listed } : undefined,
            apps,
            mentionedApps: new Set(blocks.flatMap((block) => (block.kind === 'app' ? [block.app.id] : []))),
            computer,
          });
    return {
      sections,
      options: sections.flatMap((section) => section.options),
      hasHint: sections.some(({ hint }) => hint !== undefined),
      isWaiting,
    };
  }, [
    trigger,
    search,
    commands,
    skills,
    folder,
    openFiles,
    files,
    isWaiting,
    hasCanvases,
    activeCanvas,
    listed,
    apps,
    blocks,
    computer,
  ]);
}

/** Read anew each time "@" is typed; the most recently changed first. */
function useCanvasList(folder: string, enabled: boolean): readonly NamedCanvas[] {
  const [canvases, setCanvases] = useState<readonly NamedCanvas[]>([]);
  useEffect(() => {
    if (!enabled) return;
    let live = true;
    desktop.canvas
      .list(folder)
      .then((list) => live && setCanvases((list ?? []).map(({ id, name }) => ({ canvasId: id, name }))))
      .catch(() => live && setCanvases([]));
    return () => {
      live = false;
    };
  }, [folder, enabled]);
  return canvases;
}
