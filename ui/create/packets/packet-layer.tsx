/*
 * Renders an empty, aria-hidden div and lends it to the packet flow after mounting; packets append
 * their own elements to it, and on unmount whatever still travels arrives at once.
 */
import { useNewest } from '@varnok/shell/lib/newest';
import { useLayoutEffect, useRef } from 'react';
import { useStudio, useStudioState } from '../studio';
import './packet-layer.css';

/** Holds what is on its way along the connections. */
export function PacketLayer({ light }: { light: boolean }) {
  const { packets } = useStudio();
  const session = useStudioState((state) => state.session?.id) ?? '';
  const layer = useRef<HTMLDivElement>(null);
  const look = useNewest({ session, light });
  useLayoutEffect(() => (layer.current ? packets.attach(layer.current, look) : undefined), [packets, look]);
  return <div ref={layer} className="create-flow-packets" aria-hidden="true" />;
}
