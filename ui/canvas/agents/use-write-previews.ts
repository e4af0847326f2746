/*
 * Feeds what the desktop reports about running writes into a tracker and puts the resulting
 * previews into the canvas store, by frame. One effect owns the tracker and its subscriptions for
 * the life of a canvas; the other tells it which sessions still work. Both end by publishing the
 * tracker's frames.
 */
import { desktop } from '@varnok/shell/bridge';
import { useEffect, useRef } from 'react';
import type { CanvasParts, CanvasViewProps } from '../state/canvas-state';
import { WriteSectionsPreviewTracker } from './write-preview';

/** Shows in the frames what agents are writing into them. */
export function useWritePreviews(
  { store }: CanvasParts,
  { canvasId, sessionId, working, agents }: Pick<CanvasViewProps, 'canvasId' | 'sessionId' | 'working' | 'agents'>,
) {
  // Lets the second effect reach the tracker that the first has made. Effects run in the order
  // they are written, so on mounting it is already there.
  const tracker = useRef<WriteSectionsPreviewTracker>(undefined);

  useEffect(() => {
    const writes = new WriteSectionsPreviewTracker(canvasId);
    tracker.current = writes;
    const show = () => showPreviews(store, writes);
    const { canvas } = desktop;
    const stops = [
      canvas.onToolDelta((delta) => {
        writes.applyDelta(delta);
        show();
      }),
      canvas.onStepDiscarded(({ assistantMessageID, sessionID }) => {
        writes.discardStep(assistantMessageID, sessionID);
        show();
      }),
      canvas.onWriteSettled((event) => {
        // Events for other canvases arrive here too.
        if (event.canvasId !== canvasId) return;
        writes.commitFrame(event.frameId, event.agentId);
        show();
      }),
      canvas.onUpdated((event) => {
        // An update that names no written frame ends no write.
        if (event.canvasId !== canvasId || !event.writtenFrameId) return;
        writes.commitFrame(event.writtenFrameId, event.agentId);
        show();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
      // Otherwise previews of the canvas that was left would stay in the store.
      store.setState({ previews: new Map() });
    };
  }, [store, canvasId]);

  useEffect(() => {
    const writes = tracker.current;
    if (!writes) return;
    const isAnyWorking = working || agents.some(({ running }) => running);
    // A session not in the list is kept as long as anybody works. With `working` false and one
    // agent running, the main session's writes end while those of an unknown session stay.
    writes.keepSessions((id) => {
      if (id === sessionId) return working;
      return agents.find((agent) => agent.id === id)?.running ?? isAnyWorking;
    });
    showPreviews(store, writes);
  }, [store, sessionId, working, agents]);
}

/** Most pieces bring nothing new to see. */
function showPreviews(store: CanvasParts['store'], writes: WriteSectionsPreviewTracker) {
  const previews = writes.frames();
  // `frames()` returns the same map until something visible changes, so comparing identity is
  // enough to spare the store an update.
  if (previews !== store.getState().previews) store.setState({ previews });
}
