import type { FileInfo } from '@varnok/desktop/shared/desktop-records';
import { desktop, failure } from '@varnok/shell/bridge';
import { baseName } from '@varnok/shell/files/file-paths';
import { useEffect, useRef, useState } from 'react';
import { isMissing } from './text-sync';
import { heldText } from './unsaved-texts';
import { fileViewerKind } from './viewer-kinds';

interface FileState {
  info?: FileInfo;
  error?: string;
  isGone?: boolean;
}

/** A file whose last change is more recent is still being written. */
const QUIET_MS = 100;

/** The file's record, anew whenever the file has changed; an editor follows the file by itself. */
export function useFileInfo(file: string, isEditing: boolean): FileState {
  const [state, setState] = useState<FileState>({});
  const isEdited = useRef(false);
  useEffect(() => {
    isEdited.current = state.info !== undefined && (isEditing || fileViewerKind(state.info) === 'text');
    // It may be back long before the user leaves the editor.
    if (isEdited.current && state.isGone) setState(({ info }) => ({ info }));
  }, [state, isEditing]);
  useEffect(() => {
    let isWanted = true;
    let asked = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const read = async () => {
      asked += 1;
      const own = asked;
      const next = await readState(file);
      if (!isWanted || own !== asked || isEdited.current) return;
      const age = Date.now() - (next.info?.modified ?? 0);
      if (own > 1 && age >= 0 && age < QUIET_MS) {
        clearTimeout(timer);
        timer = setTimeout(() => void read(), QUIET_MS);
        return;
      }
      // What was there is still good to look at; a view that has only now come up has nothing yet.
      setState((last) => (own > 1 && last.info && !next.info ? { ...last, isGone: next.isGone } : next));
    };
    void read();
    const stop = desktop.files.watch(file, () => void read());
    return () => {
      isWanted = false;
      clearTimeout(timer);
      stop();
    };
  }, [file, isEditing]);
  return state;
}

async function readState(file: string): Promise<FileState> {
  try {
    return { info: await desktop.files.info(file) };
  } catch (error) {
    if (!isMissing(error)) return { error: failure(error) };
    const held = heldText(file);
    if (!held) return { isGone: true };
    // The file is gone, what was typed into it isn't.
    return {
      info: { path: file, name: baseName(file), size: held.text.length, modified: 0, kind: 'text', head: [] },
      isGone: true,
    };
  }
}
