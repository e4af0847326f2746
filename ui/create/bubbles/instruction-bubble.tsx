/*
 * Shows a text node twice: as a textarea to write in, and as a canvas painted into the glass,
 * which is hidden while the text is edited. What is typed goes through `setText` into the store
 * and comes back as `text`, which sets the size of the body, the painting and a delayed save.
 * Leaving the field saves at once, measured against the node as it was when the field was entered.
 * Measuring, painting and growing wait for the font.
 */
import type { CreateNode } from '@varnok/desktop/shared/service-records';
import { useNewest } from '@varnok/shell/lib/newest';
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { saveText } from '../actions/node-actions';
import { showPlace } from '../scene/show-place';
import { goOnWriting } from '../session/left-field';
import { setText } from '../session/unsaved-texts';
import { useStudio, useStudioState } from '../studio';
import type { BubbleBody } from './bubble-body';
import {
  EMPTY_INSTRUCTION,
  instructionInk,
  instructionSize,
  measuredWidths,
  paintInstruction,
} from './instruction-text';
import './instruction-bubble.css';

interface InstructionBubbleProps {
  node: CreateNode;
  body: BubbleBody;
  light: boolean;
}

const LONGEST = 30_000;
const SAVE_AFTER_MS = 600;
/** Units between the outline and the field: text that scrolls ends before the rim. */
const RIM = 12;

/**
 * One for the whole module: the bubbles share its cache of widths, and it need not be a dependency
 * of the hooks below.
 */
const widthOf = measuredWidths();

/** A text that flows into pictures and clips. It is painted into the glass, and written where it stands. */
export function InstructionBubble({ node, body, light }: InstructionBubbleProps) {
  const studio = useStudio();
  const { store } = studio;
  const { id, prompt: saved = '' } = node;
  // An emptied text is an empty string, not undefined, so it stands and doesn't fall back to the
  // saved one.
  const text = useStudioState(({ texts }) => texts[id]) ?? saved;
  const isEdited = useStudioState(({ edited }) => edited === id);
  const isBlocked = useStudioState(({ attaching }) => attaching !== undefined);
  const field = useRef<HTMLTextAreaElement>(null);
  const holder = useRef<HTMLDivElement>(null);
  const surface = useRef<HTMLCanvasElement>(null);
  const hasFont = useFont();

  const isUnsaved = text !== saved;
  /** Of the last attempt: what the service refused is not sent again and again. */
  const submitted = useRef<string>(undefined);
  // The node as it was when the field last got the focus.
  const begun = useRef(node);
  /** Whoever leaves the field tells what it was `before`. */
  const save = (before?: CreateNode) => {
    // Suppose "a" became "ab" and the timer has saved it. On leaving, nothing is unsaved, yet "ab"
    // differs from the "a" in `before`, so it is sent once more together with `before`. The timer
    // passes no `before` and skips a text it has already submitted.
    const isNew = before ? isUnsaved || text !== (before.prompt ?? '') : isUnsaved && submitted.current !== text;
    if (!isNew || isBlocked || studio.work.busy) return;
    submitted.current = text;
    saveText(studio, id, text, before);
  };
  const newestSave = useNewest(save);
  // Each change of the text starts the wait afresh, so a save comes only after a pause. The end of
  // attaching starts it too. The save is fetched when the timer fires, not when it is set.
  useEffect(() => {
    if (!isUnsaved || isBlocked) return undefined;
    const timer = setTimeout(() => newestSave()(), SAVE_AFTER_MS);
    return () => clearTimeout(timer);
  }, [text, isUnsaved, isBlocked, newestSave]);

  // Undefined until the font is there, as widths taken in a substitute font would give a wrong
  // size.
  const size = useMemo(() => (hasFont ? instructionSize(text, widthOf) : undefined), [text, hasFont]);
  useLayoutEffect(() => {
    if (size) body.setSize(size);
  }, [body, size]);
  // Whoever comes by keyboard goes on behind what stands there, be it a letter typed before there was a field.
  useLayoutEffect(() => {
    // A position beyond the end is cut to the end of the text. The caret has to be there before
    // `goOnWriting` gets the field.
    field.current?.setSelectionRange(LONGEST, LONGEST);
    goOnWriting(field.current);
  }, []);
  useLayoutEffect(() => {
    body.grow(hasFont && (isEdited || body.isHovered));
    // Focusing runs `onFocus`, which sets `edited` to the same id again, so this doesn't go round
    // in circles.
    if (isEdited && hasFont) field.current?.focus({ preventScroll: true });
  }, [body, isEdited, hasFont]);
  useLayoutEffect(() => {
    const centre = body.scene.centres.get(id);
    // Nobody writes beyond the edge of the stage, also while the text becomes longer.
    if (isEdited && size && centre) showPlace(body.scene, centre, { width: size.width / 2, height: size.height / 2 });
  }, [body, id, isEdited, size]);

  useLayoutEffect(() => {
    const [canvas, frame] = [surface.current, holder.current];
    if (!canvas || !frame) return undefined;
    const paint = () => {
      if (!hasFont) return;
      const { shape, growth, painting } = body;
      const options = { growth, zoom: painting.zoom, widthOf, ...instructionInk(light, !text) };
      paintInstruction(canvas, text || EMPTY_INSTRUCTION, shape, options);
    };
    const ends = [
      body.paint(paint),
      body.follow(({ halfWidth, halfHeight, cornerRadius }) => {
        // Both sides lose the rim: a `halfWidth` of 104 gives a field 184 pixels wide.
        frame.style.width = `${2 * (halfWidth - RIM)}px`;
        frame.style.height = `${2 * (halfHeight - RIM)}px`;
        frame.style.borderRadius = `${Math.max(RIM, cornerRadius - RIM)}px`;
        // Skipped as long as the canvas has no width in its style.
        if (canvas.style.width) body.painting.now(id);
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [body, id, text, light, hasFont]);

  const keys = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // Comes before every other check, so that no key typed here, not even one in a composition,
    // reaches the handlers of the elements around it.
    event.stopPropagation();
    // Both end words that an input method is still putting together.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape' || (event.key === 'Enter' && (event.ctrlKey || event.metaKey))) {
      event.preventDefault();
      // Leaving the field saves the text through `onBlur`; only then does the stage take the
      // keyboard. Enter alone still makes a new line.
      event.currentTarget.blur();
      event.currentTarget.closest<HTMLElement>('.create-stage')?.focus({ preventScroll: true });
    }
  };
  return (
    <>
      <canvas ref={surface} className="create-photo-surface" aria-hidden="true" hidden={isEdited && hasFont} />
      <div ref={holder} className="create-instruction">
        <textarea
          ref={field}
          className="create-instruction-text"
          aria-label="Instruction text"
          data-field={id}
          placeholder={EMPTY_INSTRUCTION}
          dir="auto"
          maxLength={LONGEST}
          value={text}
          data-editing={(isEdited && hasFont) || undefined}
          onChange={(event) => setText(studio, id, event.target.value)}
          onKeyDown={keys}
          onFocus={(event) => {
            event.currentTarget.scrollTop = 0;
            begun.current = node;
            store.setState({ edited: id, orbit: undefined, inspected: undefined });
          }}
          onBlur={(event) => {
            event.currentTarget.scrollTop = 0;
            // If another node has become the edited one in the meantime, its mark must stay.
            store.setState(({ edited }) => (edited === id ? { edited: undefined } : {}));
            save(begun.current);
          }}
        />
      </div>
    </>
  );
}

/**
 * Must be the same font as in instruction-text.ts, where the widths are measured and the text is
 * painted.
 */
const FONT = '450 14px Manrope';

/** Texts are measured in the font they are shown in. */
function useFont(): boolean {
  const [hasFont, setHasFont] = useState(() => document.fonts.check(FONT));
  useEffect(() => {
    // Keeps a font that arrives after unmounting from setting state.
    let isShown = true;
    void document.fonts.load(FONT).then(() => isShown && setHasFont(true));
    return () => {
      isShown = false;
    };
  }, []);
  return hasFont;
}
