import { ComingProduct } from '@varnok/shell/layout/coming-product';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';

interface ChatScreenProps {
  /** Id of the account. */
  user: string;
  name: string;
  image: string | null;
}

export default function ChatScreen({ name, image }: ChatScreenProps) {
  return (
    <ComingProduct
      product="Chat"
      icon="message-circle"
      text="Conversations with models will live here."
      user={{ name, image }}
      go={useApplicationLayout()}
    />
  );
}
