import { findItemInDoc, findLayerInDoc } from '@varnok/canvas-core/interface';
import { endTextEdit, wordsPatch } from '../stage/text-editing';
import type { CanvasCommands, CanvasParts, DraftText } from '../state/canvas-state';
import { keptWords, releaseWords } from '../state/kept-words';

const TEXT_FONT = '"Manrope", -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif';

type TextCommands = Pick<CanvasCommands, 'commitDraftText' | 'commitTextEdit' | 'takeKeptWords'>;

/** Puts into the document what was written on the stage. */
export function createTextCommands(
  parts: CanvasParts,
  { addLayer, applyEdits, deleteItems }: Pick<CanvasCommands, 'addLayer' | 'applyEdits' | 'deleteItems'>,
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
        content: text,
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
      // Without words there would be nothing to find it by.
      if (change?.isGone) deleteItems([change.patch.layerId]);
      else if (change) applyEdits([change.patch]);
    },
    takeKeptWords: () => {
      const { doc } = store.getState();
      const { canvasId } = props();
      const words = keptWords(canvasId);
      if (!doc || !words) return;
      releaseWords(canvasId);
      if ('box' in words) return addText(words.box);
      const { layerId, text } = words;
      if (findLayerInDoc(doc, layerId)) applyEdits([wordsPatch(layerId, text, elements.layerElement(layerId))]);
    },
  };
}
