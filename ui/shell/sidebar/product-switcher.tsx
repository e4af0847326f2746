import { useId, useRef } from 'react';
import { Icon } from '../kit/icon';
import { type Product, productRoutes } from '../layout/routes';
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
  return (
    <div className="product-switcher">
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
              type="button"
              className="row"
              aria-current={isCurrent ? 'page' : undefined}
              onClick={() => {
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
