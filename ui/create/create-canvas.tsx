import { ComingProduct } from '@varnok/shell/layout/coming-product';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';

interface CreateCanvasProps {
  wendle: boolean;
  userId: string;
  name: string;
  image: string | null;
}

export function CreateCanvas({ name, image }: CreateCanvasProps) {
  return (
    <ComingProduct
      product="Create"
      icon="image"
      text="Pictures and videos will be made here."
      user={{ name, image }}
      go={useApplicationLayout()}
    />
  );
}
