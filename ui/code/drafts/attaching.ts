import type { ComposerPlace } from '../composer/editor/editor-handle';
import { documentKey, joinValues, segmentsToValue, type TokenBlock } from '../message/composer-value';
import { isPicture, readAttachment } from './attached-files';
import { type DraftState, MAX_IMAGES, type Reading, type Receiver, release } from './draft-state';

/** Puts files into a draft, each as a token of its text. */
export function createAttaching(state: DraftState) {
  const free = () => {
    const shown = new Set([...state.outline.getState().images.map(({ id }) => id), ...state.arriving]);
    return Math.max(0, MAX_IMAGES - shown.size);
  };
  const insert = (tokens: readonly TokenBlock[], place?: ComposerPlace) => {
    if (tokens.length === 0) return;
    if (state.editor) {
      state.editor.insertAttachments(tokens, place);
      return;
    }
    const text = tokens.flatMap((block) => [
      { kind: 'block' as const, block },
      { kind: 'text' as const, text: ' ' },
    ]);
    state.hold({ value: joinValues(state.held.value, segmentsToValue(text), ' ') });
  };

  const own: Receiver = {
    attachRead(items, tooMany, place) {
      state.load();
      const images = items.filter((item) => 'data' in item);
      const accepted = images.slice(0, free());
      const refused = images.slice(accepted.length);
      refused.forEach(release);
      for (const { id } of accepted) state.arriving.add(id);
      state.held = { ...state.held, images: [...state.held.images, ...accepted] };

      const known = new Set(state.outline.getState().documents.map(documentKey));
      const tokens = items.flatMap((item): TokenBlock[] => {
        if ('data' in item) {
          return accepted.includes(item) ? [{ kind: 'attachment-image', id: item.id, name: item.name }] : [];
        }
        if (known.has(documentKey(item))) return [];
        known.add(documentKey(item));
        return [{ kind: 'attachment-file', file: item }];
      });
      insert(tokens, place);
      const leftOut = tooMany + refused.length;
      if (leftOut > 0) state.notify(leftOutNotice(leftOut));
      state.rest();
    },
  };

  /** Files that were added after these stay behind them in the text, which has grown by them. */
  const moveLater = (these: Reading, growth: number) => {
    const { text } = state.held.value;
    const before = these.place?.before;
    const all = [...state.readings];
    for (const { place } of all.slice(all.indexOf(these) + 1)) {
      if (before === undefined || !place?.before?.startsWith(before)) continue;
      place.before = text.slice(0, before.length + growth) + place.before.slice(before.length);
    }
  };

  return {
    ...own,
    async add(files: readonly File[]) {
      // Judged before anything is read: a folder of photos must not fill the memory.
      const tooMany = new Set(files.filter(isPicture).slice(free()));
      const wanted = files.filter((file) => !tooMany.has(file));
      const reading: Reading = { into: own, place: state.editor?.place() };
      state.readings.add(reading);
      const made = await Promise.all(wanted.map((file) => readAttachment(file, state.notify)));
      const { length } = state.held.value.text;
      reading.into.attachRead(
        made.filter((item) => item !== undefined),
        tooMany.size,
        reading.place,
      );
      moveLater(reading, state.held.value.text.length - length);
      state.readings.delete(reading);
      state.rest();
    },
    /** Files still being read belong to another draft now. */
    continueIn(target: Receiver) {
      for (const reading of state.readings) reading.into = target;
    },
  };
}

function leftOutNotice(count: number): string {
  const left = count === 1 ? '1 image was' : `${count} images were`;
  return `Attach up to ${MAX_IMAGES} images per message. ${left} left out.`;
}
