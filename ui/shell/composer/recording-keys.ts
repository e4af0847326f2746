import { type RefObject, useEffect } from 'react';
import { useNewest } from '../lib/newest';

/** The field takes no keys while a recording covers it, so the line around it does: Enter sends. */
export function useRecordingKeys(line: RefObject<HTMLElement | null>, isRecording: boolean, send: () => void) {
  const newest = useNewest(send);
  useEffect(() => {
    const element = line.current;
    if (!isRecording || !element) return;
    const press = (event: KeyboardEvent) => {
      if (event.target !== element || event.key !== 'Enter' || event.shiftKey) return;
      event.preventDefault();
      newest()();
    };
    element.focus();
    element.addEventListener('keydown', press);
    return () => element.removeEventListener('keydown', press);
  }, [line, isRecording, newest]);
}
