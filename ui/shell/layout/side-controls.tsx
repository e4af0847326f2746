import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Icon } from '../kit/icon';
import { stepFocus } from '../lib/step-focus';
import { useOutsidePress } from '../lib/use-outside-press';
import { type Product, productRoutes } from './routes';
import './side-controls.css';

export interface SideControlsProps {
  product: Product;
  /** The product's sidebar is put away. */
  hidden: boolean;
  toggle: () => void;
  switchProduct: (route: string) => void;
  history?: { back: () => void; forward: () => void; canGo: { back: boolean; forward: boolean } };
  disabled?: boolean;
}

/** Product menu, sidebar and history buttons, over the top left of every product. */
export function SideControls({ product, hidden, toggle, switchProduct, history, disabled }: SideControlsProps) {
  const controls = useRef<HTMLDivElement>(null);

  // The parent keeps as much room free as the controls take.
  useLayoutEffect(() => {
    const element = controls.current;
    const parent = element?.parentElement;
    if (!element || !parent) return;
    const measure = () => parent.style.setProperty('--controls-width', `${Math.ceil(element.offsetWidth)}px`);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const sidebar = hidden ? 'Show sidebar' : 'Hide sidebar';
  return (
    <div ref={controls} className="side-controls" inert={disabled}>
      <ProductMenu product={product} switchProduct={switchProduct} />
      {/* An open pop-up's button shows no tooltip; this one says "expanded" of the sidebar. */}
      <span data-tooltip={sidebar}>
        <button type="button" className="icon-button" aria-label={sidebar} aria-expanded={!hidden} onClick={toggle}>
          <Icon name="panel-left" />
        </button>
      </span>
      {history && (
        <>
          <button
            type="button"
            className="icon-button"
            aria-label="Back"
            data-tooltip="Back"
            disabled={!history.canGo.back}
            onClick={history.back}
          >
            <Icon name="arrow-left" />
          </button>
          <button
            type="button"
            className="icon-button"
            aria-label="Forward"
            data-tooltip="Forward"
            disabled={!history.canGo.forward}
            onClick={history.forward}
          >
            <Icon name="arrow-right" />
          </button>
        </>
      )}
    </div>
  );
}

function ProductMenu({ product, switchProduct }: Pick<SideControlsProps, 'product' | 'switchProduct'>) {
  const [open, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);

  useLayoutEffect(() => {
    if (open) box.current?.querySelector<HTMLElement>('[aria-current]')?.focus();
  }, [open]);

  useOutsidePress(box, open, () => setOpen(false));

  const close = useCallback(() => {
    setOpen(false);
    button.current?.focus();
  }, []);
  // Wherever the focus is: once a message was sent, a composer may take it from under the pointer.
  useEffect(() => {
    if (!open) return undefined;
    const press = (event: KeyboardEvent) => {
      const rows = [...(box.current?.querySelectorAll<HTMLElement>('[role=menuitem]') ?? [])];
      if (event.key === 'Escape') close();
      else if (!stepFocus(rows, event.key)) return;
      event.preventDefault();
      event.stopPropagation();
    };
    const release = ({ key }: KeyboardEvent) => {
      if (key === 'Tab' && !box.current?.contains(document.activeElement)) setOpen(false);
    };
    window.addEventListener('keydown', press, true);
    window.addEventListener('keyup', release, true);
    return () => {
      window.removeEventListener('keydown', press, true);
      window.removeEventListener('keyup', release, true);
    };
  }, [open, close]);

  return (
    <div ref={box} className="product-menu">
      <button
        ref={button}
        type="button"
        className="chip product"
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Icon name="varnok" />
        {product}
        <Icon name="chevron-down" size={14} />
      </button>
      {open && (
        <div className="menu" role="menu" aria-label="Varnok products">
          {productRoutes.map(([label, route]) => {
            const current = label === product;
            return (
              <button
                type="button"
                key={label}
                className="row"
                role="menuitem"
                aria-current={current ? 'page' : undefined}
                onClick={() => {
                  close();
                  if (!current) switchProduct(route);
                }}
              >
                <span className="cut">{label}</span>
                {current && <Icon name="check" size={14} />}
              </button>
            );
          })}
        </div>
      )}
    </div>
  );
}
