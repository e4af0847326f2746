import { findItemInDoc, findLayerInDoc, type LayerPatch } from '@varnok/canvas-core/interface';
import { TEXT_FONT, textColorAt } from '../gestures/text-color';
import { withoutLastEnds } from '../stage/editable-text';
import { endTextEdit, wordsPatch } from '../stage/text-editing';
import type { CanvasCommands, CanvasParts, DraftText } from '../state/canvas-state';
import { keepWords, keptWords, releaseWords } from '../state/kept-words';

type TextCommands = Pick<CanvasCommands, 'commitDraftText' | 'commitTextEdit' | 'takeKeptWords'>;

interface TextEffects extends Pick<CanvasCommands, 'addLayer' | 'deleteItems' | 'showNotice'> {
  /** `removed` is called if somebody else takes the layer away before it is changed. */
  readonly applyEdits: (patches: readonly LayerPatch[], removed?: () => void) => void;
}

/** Puts into the document what was written on the stage. */
export function createTextCommands(
  parts: CanvasParts,
  { addLayer, applyEdits, deleteItems, showNotice }: TextEffects,
): TextCommands {
  const { store, props, elements } = parts;

  const addText = ({ targetFrameId, x, y, pageX, pageY, width, color, text }: DraftText) => {
    const { doc } = store.getState();
    // Its frame may have been deleted meanwhile.
    const isFramed = targetFrameId !== null && doc !== undefined && findItemInDoc(doc, targetFrameId) !== null;
    addLayer({
      frameId: isFramed ? targetFrameId : null,
      layer: {
        id: '',
        kind: 'text',
        name: text.trim().replace(/\s+/g, ' ').slice(0, 32),
        tag: 'p',
        content: withoutLastEnds(text),
        style: {
          ...(isFramed ? { x, y, position: 'absolute' } : { x: pageX, y: pageY }),
          margin: '0',
          ...(width !== undefined && { width: `${width}px`, wordBreak: 'break-word' }),
        },
        typography: {
          fontFamily: TEXT_FONT,
          fontSize: 16,
          fontWeight: 400,
          lineHeight: '1.35',
          color,
          whiteSpace: width === undefined ? 'pre' : 'pre-wrap',
        },
      },
    });
  };

  /** What was written in a text that somebody else has taken away, in a colour for what lies there now. */
  const savedText = (text: Omit<DraftText, 'color'>): DraftText => {
    showNotice('The text you wrote in was removed. Your words are in a new one.');
    return { ...text, color: textColorAt(parts, { x: text.pageX, y: text.pageY }) };
  };

  return {
    commitDraftText: () => {
      const { draftText, lockedTool } = store.getState();
      if (!draftText) return;
      store.setState({ draftText: undefined });
      releaseWords(props().canvasId);
      if (draftText.text.trim()) addText(draftText);
      else if (lockedTool !== 'text') store.setState({ tool: 'select', lockedTool: undefined });
    },
    commitTextEdit: () => {
      const change = endTextEdit(parts);
      const { doc } = store.getState();
      if (!change || !doc) return;
      const { patch, isGone, newText } = change;
      const isThere = findLayerInDoc(doc, patch.layerId) !== null;
      if (isGone) {
        // Without words there would be nothing to find it by.
        if (isThere) deleteItems([patch.layerId]);
      } else if (isThere) applyEdits([patch], () => addText(savedText(newText)));
      else {
        const box = savedText(newText);
        store.setState({ draftText: box });
        keepWords(props().canvasId, { box });
      }
    },
    takeKeptWords: () => {
      const { doc } = store.getState();
      const { canvasId } = props();
      const words = keptWords(canvasId);
      if (!doc || !words) return;
      releaseWords(canvasId);
      const { box, layerId } = words;
      if (layerId === undefined) return addText(box);
      const addNew = () => addText(savedText(box));
      if (!findLayerInDoc(doc, layerId)) return addNew();
      applyEdits([wordsPatch(layerId, box.text, elements.layerElement(layerId))], addNew);
    },
  };
}
