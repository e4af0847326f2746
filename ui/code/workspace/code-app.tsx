import { clientRouter } from '@varnok/shell/layout/client-router';
import { ComingProduct } from '@varnok/shell/layout/coming-product';
import { returnRoute } from '@varnok/shell/layout/return-routes';

const go = {
  navigate: clientRouter.push,
  switchProduct: (route: string) => clientRouter.push(returnRoute(route)),
};

export default function CodeApp({ user }: { user: { name: string; image: string | null } }) {
  return (
    <ComingProduct
      product="Code"
      icon="square-terminal"
      text="Agents will work on your projects here."
      user={user}
      go={go}
    />
  );
}
