import { findItemInDoc } from '@varnok/canvas-core/interface';
import { desktop } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { DelayedStatus } from '@varnok/shell/kit/loading';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { AgentCursors } from './agents/agent-cursors';
import { useWritePreviews } from './agents/use-write-previews';
import { Stage } from './canvas-stage';
import { followCopies } from './commands/clipboard';
import { createCanvas } from './commands/create-canvas';
import { followKeys } from './commands/keyboard';
import { DesignPreferences } from './panels/design-preferences';
import { useDockRoom } from './panels/dock-room';
import { SideDock } from './panels/side-dock';
import { ToolRail } from './panels/tool-rail';
import { useAboveComposer } from './stage/above-composer';
import { followAssets } from './stage/canvas-assets';
import { type Canvas, CanvasContext, type CanvasViewProps, useCanvas, useCanvasState } from './state/canvas-state';
import { VectorPath } from './vector-path/vector-path';
import './canvas-view.css';

/** One canvas of a project: its designs, the tools to draw with, and what can be said about each layer. */
export function CanvasView(props: CanvasViewProps) {
  const { folder, canvasId, active, working, sessionId, agents, expanded, wantedIds } = props;
  const latest = useRef(props);
  latest.current = props;
  const [canvas] = useState(() => createCanvas(() => latest.current));
  const { store } = canvas;
  const isLoaded = useStore(store, ({ doc }) => doc !== undefined);
  const loadError = useStore(store, (state) => state.loadError);
  const fontCss = useStore(store, (state) => state.fontCss);
  const arePreferencesOpen = useStore(store, (state) => state.preferencesOpen);

  useEffect(() => followAssets(canvas), [canvas]);
  useEffect(() => followCopies(canvas), [canvas]);
  useWritePreviews(canvas, props);
  // oxlint-disable-next-line exhaustive-deps -- opens what the inputs name
  useEffect(() => canvas.sync.open(), [canvas, folder, canvasId]);
  useEffect(() => (active ? followKeys(canvas) : undefined), [canvas, active]);
  useEffect(() => {
    // The button that was pressed has the keys, or the tab that has just opened; now they are for drawing.
    const waiting = expanded ? 'button' : '[role="tab"][aria-selected="true"]';
    if (isLoaded && document.activeElement?.matches(waiting)) canvas.live.focusStage();
  }, [canvas, expanded, isLoaded]);
  useSelectionReport(canvas, props);
  useEffect(() => {
    const save = (event: BeforeUnloadEvent) => {
      // A name or value is taken when its field is left.
      const { activeElement } = document;
      if (activeElement instanceof HTMLInputElement && activeElement.closest('.cv-columns')) activeElement.blur();
      canvas.commitTextEdit();
      canvas.commitDraftText();
      // The shell asks again in a moment; by then it is usually done.
      if (canvas.sync.queue()?.isSaving) event.preventDefault();
    };
    window.addEventListener('beforeunload', save);
    return () => window.removeEventListener('beforeunload', save);
  }, [canvas]);
  useEffect(() => {
    if (isLoaded) canvas.takeKeptWords();
  }, [canvas, isLoaded]);
  useEffect(() => {
    // They wait with the tab until the document is there.
    if (!isLoaded || !active || !wantedIds) return;
    latest.current.onWantedShown?.();
    const { doc } = store.getState();
    const ids = wantedIds.filter((id) => doc && findItemInDoc(doc, id));
    if (ids.length === 0) return;
    canvas.select(ids);
    canvas.fitView(ids);
  }, [canvas, store, isLoaded, active, wantedIds]);

  if (!isLoaded) {
    return (
      <div className="cv-root" aria-busy={!loadError}>
        {loadError ? (
          <p className="cv-loading" role="alert">
            <Icon name="triangle-alert" />
            {loadError}
          </p>
        ) : (
          <DelayedStatus className="cv-loading">
            <span className="spinner" />
            Loading canvas…
          </DelayedStatus>
        )}
      </div>
    );
  }
  return (
    <CanvasContext value={canvas}>
      <div className="cv-root" data-canvas-id={canvasId} data-expanded={expanded || undefined}>
        {fontCss && <style data-canvas-fonts="">{fontCss}</style>}
        <Columns expanded={expanded}>
          <AgentCursors
            key={`${canvasId} ${sessionId}`}
            canvasId={canvasId}
            sessionId={sessionId}
            working={working}
            agents={agents}
            active={active}
          />
        </Columns>
        <VectorPath active={active} />
        {active && arePreferencesOpen && <DesignPreferences key={canvasId} folder={folder} />}
      </div>
    </CanvasContext>
  );
}

function Columns({ expanded, children }: { expanded: boolean; children: ReactNode }) {
  const { store } = useCanvas();
  const isDockOpen = useCanvasState(({ dockOpen }) => dockOpen);
  const columns = useRef<HTMLDivElement>(null);
  useAboveComposer(expanded);
  useDockRoom(columns);
  return (
    <>
      <button
        type="button"
        className="icon-button cv-dock-toggle"
        aria-label={isDockOpen ? 'Hide right panel' : 'Show right panel'}
        data-tooltip={isDockOpen ? 'Hide right panel' : 'Show right panel'}
        aria-pressed={isDockOpen}
        onClick={() => store.setState({ dockOpen: !isDockOpen })}
      >
        <Icon name={isDockOpen ? 'panel-right-close' : 'panel-right-open'} />
      </button>
      <div ref={columns} className="cv-columns" data-dock-closed={isDockOpen ? undefined : ''}>
        <ToolRail />
        <Stage>{children}</Stage>
        <SideDock />
      </div>
    </>
  );
}

/** Tells the shell what is selected here, for agents that are asked about "this". */
function useSelectionReport({ store }: Canvas, { active, folder, canvasId }: CanvasViewProps) {
  const selection = useStore(store, (state) => state.selection);
  useEffect(() => {
    if (!active) return;
    const state = { canvasId, activeCanvasId: canvasId, selectedIds: selection };
    desktop.canvas.setSelection(folder, state).catch(() => undefined);
  }, [active, folder, canvasId, selection]);
}
