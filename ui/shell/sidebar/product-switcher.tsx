/*
 * A chip button opens a native popover that lists the products; a choice closes it and, when it is
 * another product, hands its route to navigate. The browser does the opening and dismissing
 * through the id that chip and popover share, so React holds no open state. Keys are caught on the
 * wrapper around both.
 */
import { type KeyboardEvent, useId, useRef } from 'react';
import { Icon } from '../kit/icon';
import { type Product, productRoutes } from '../layout/routes';
import { stepFocus } from '../lib/step-focus';
import './product-switcher.css';

interface ProductSwitcherProps {
  /** The one that is shown. */
  product: Product;
  navigate: (route: string) => void;
}

/** Leads from one product to another where the window has no room for its own controls. */
export function ProductSwitcher({ product, navigate }: ProductSwitcherProps) {
  const id = useId();
  const popover = useRef<HTMLDivElement>(null);
  const keys = (event: KeyboardEvent) => {
    const menu = popover.current;
    // The rows stay in the DOM while the menu is closed, so without this check keys pressed on the
    // chip would go to rows that are hidden.
    if (!menu?.matches(':popover-open')) return;
    // A key that stepFocus doesn't take keeps what the browser does with it.
    if (stepFocus([...menu.querySelectorAll<HTMLElement>('.row')], event.key)) event.preventDefault();
  };
  return (
    <div className="product-switcher" onKeyDown={keys}>
      <button type="button" className="chip" aria-label="Switch product" aria-description={product} popoverTarget={id}>
        <Icon name="varnok" />
        {product}
        <Icon name="chevron-down" size={14} />
      </button>
      <div ref={popover} id={id} className="menu" popover="auto" role="group" aria-label="Varnok products">
        {productRoutes.map(([label, route]) => {
          const isCurrent = label === product;
          return (
            <button
              key={label}
              ref={isCurrent ? focusOnOpening : undefined}
              type="button"
              className="row"
              aria-current={isCurrent ? 'page' : undefined}
              onClick={() => {
                // A click inside an auto popover doesn't dismiss it, so it is closed by hand, for
                // the current product too.
                popover.current?.hidePopover();
                if (!isCurrent) navigate(route);
              }}
            >
              <span className="cut">{label}</span>
              {isCurrent && <Icon name="check" size={14} />}
            </button>
          );
        })}
      </div>
    </div>
  );
}

/** React's own `autoFocus` would act when the row is made, long before the menu is opened. */
const focusOnOpening = (row: HTMLElement | null) => row?.setAttribute('autofocus', '');
