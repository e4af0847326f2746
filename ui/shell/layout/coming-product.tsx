import { useState } from 'react';
import { Avatar } from '../kit/avatar';
import { Icon, type IconName } from '../kit/icon';
import { AccountMenu } from './account-menu';
import type { ApplicationLayoutContext } from './layout-context';
import type { Product } from './routes';
import { SideControls } from './side-controls';
import './coming-product.css';

interface ComingProductProps {
  product: Product;
  icon: IconName;
  text: string;
  user: { name: string; image: string | null };
  go: Pick<ApplicationLayoutContext, 'navigate' | 'switchProduct'>;
}

/** Holds a product's place until it is there: the way to Code and the others, to the settings and out. */
export function ComingProduct({ product, icon, text, user, go }: ComingProductProps) {
  const [hidden, setHidden] = useState(false);
  return (
    <div className="coming varnok-theme" data-side={hidden ? 'hidden' : 'shown'}>
      <SideControls
        product={product}
        hidden={hidden}
        toggle={() => setHidden(!hidden)}
        switchProduct={go.switchProduct}
      />
      <aside className="chat-sidebar" aria-label={product} inert={hidden}>
        <AccountMenu name={user.name} settings={() => go.navigate('/settings/general')}>
          <Avatar {...user} />
        </AccountMenu>
      </aside>
      <main>
        <div className="blank">
          <Icon name={icon} />
          <h1>{product} is still to come</h1>
          <p>{text}</p>
          <button type="button" className="button" onClick={() => go.switchProduct('/code')}>
            Open Code
          </button>
        </div>
      </main>
    </div>
  );
}
