import { countCanvasItems } from '@varnok/canvas-core/interface';
import { type CanvasState, type DockTab, useCanvas, useCanvasState } from '../state/canvas-state';
import { nameOf } from '../state/tree-queries';
import { Inspector } from './inspector';
import { LayerTree } from './layer-tree';
import './side-dock.css';

const TABS: readonly (readonly [tab: DockTab, name: string])[] = [
  ['all', 'All'],
  ['layers', 'Layers'],
  ['style', 'Style'],
];

/** Layers and style of what lies on the canvas. */
export function SideDock() {
  const { store } = useCanvas();
  const isOpen = useCanvasState((state) => state.dockOpen);
  const tab = useCanvasState((state) => state.dockTab);
  const count = useCanvasState(countOf);
  const target = useCanvasState(targetOf);
  return (
    <aside className="cv-single-dock" aria-label="Layers and Style" aria-hidden={!isOpen} inert={!isOpen}>
      <div className="cv-dock-tabs" role="tablist" aria-label="Inspector view">
        {TABS.map(([name, label]) => (
          <button
            key={name}
            type="button"
            className="tab cv-dock-tab"
            role="tab"
            aria-selected={tab === name}
            onClick={() => store.setState({ dockTab: name })}
          >
            {label}
          </button>
        ))}
      </div>
      {tab !== 'style' && (
        <section className="cv-split-layers" aria-label="Layers" data-full={tab === 'layers' || undefined}>
          <header className="cv-panel-head">
            <h3>Layers</h3>
            <span className="cv-head-target">{count}</span>
          </header>
          <LayerTree />
        </section>
      )}
      {tab !== 'layers' && (
        <section className="cv-split-inspector" aria-label="Style">
          <header className="cv-panel-head">
            <h3>Style</h3>
            <span className="cv-head-target cut">{target}</span>
          </header>
          <div className="cv-panel-scroll">
            <Inspector />
          </div>
        </section>
      )}
    </aside>
  );
}

function countOf({ doc }: CanvasState): string {
  const { frameCount, layerCount, total } = doc ? countCanvasItems(doc) : { frameCount: 0, layerCount: 0, total: 0 };
  if (frameCount > 0 && layerCount > 0) return `${total} items`;
  if (frameCount > 0) return `${frameCount} ${frameCount === 1 ? 'frame' : 'frames'}`;
  return `${layerCount} ${layerCount === 1 ? 'layer' : 'layers'}`;
}

function targetOf({ doc, selection }: CanvasState): string {
  const [first] = selection;
  if (!doc || first === undefined) return 'Canvas';
  return selection.length > 1 ? `${selection.length} selected` : nameOf(doc, first);
}
