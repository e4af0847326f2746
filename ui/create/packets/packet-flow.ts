import type { CreateEdge } from '@varnok/desktop/shared/service-records';
import { cancelReason } from '../graph/cancelling';
import { edgeKey } from '../graph/graph-records';
import type { CreatePayload } from '../graph/payloads';
import type { TravelOptions } from '../graph/run-sequence';
import type { Scene } from '../scene/scene';
import { Packet } from './packet';
import type { PacketLook } from './packet-face';

/** Shows content on its way, and so sets the pace at which it gets on. */
export class PacketFlow {
  readonly #scene: Scene;
  readonly #packets = new Set<Packet>();
  /** Ends each travel that is under way. */
  readonly #travels = new Map<Packet, (failure?: Error) => void>();
  #place: { layer: HTMLElement; look: () => PacketLook } | undefined;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** Where packets are drawn; what nobody can see arrives at once. */
  attach(layer: HTMLElement, look: () => PacketLook): () => void {
    this.#place = { layer, look };
    // A hidden window has no frames in which anything could arrive.
    const hide = () => {
      if (!document.hidden) return;
      for (const arrive of this.#travels.values()) arrive();
      for (const packet of this.#packets) if (packet.isAbsorbed) packet.end();
    };
    document.addEventListener('visibilitychange', hide);
    return () => {
      document.removeEventListener('visibilitychange', hide);
      this.#place = undefined;
      for (const arrive of this.#travels.values()) arrive();
      this.clear();
    };
  }

  /** Completes when the payload has arrived. */
  travel(edge: CreateEdge, payload: CreatePayload, options: TravelOptions): Promise<void> {
    const { retain, forwarded, signal } = options;
    return new Promise((resolve, reject) => {
      if (signal.aborted) return reject(cancelReason(signal));
      const place = this.#place;
      // Connections come one after another when a large canvas opens.
      if (!place || !this.#scene.threads.has(edgeKey(edge))) return resolve();
      const arrive = (failure?: Error) => {
        signal.removeEventListener('abort', cancel);
        this.#travels.delete(packet);
        packet.isWaiting = retain && !failure;
        if (!packet.isWaiting) this.#remove(packet);
        if (failure) reject(failure);
        else resolve();
      };
      const cancel = () => arrive(cancelReason(signal));
      const route = { edge, payload, retain, forwarded };
      const packet = new Packet(this.#scene, place.layer, place.look(), route, () => arrive());
      this.#packets.add(packet);
      this.#travels.set(packet, arrive);
      signal.addEventListener('abort', cancel);
      if (document.hidden) arrive();
    });
  }

  /** Has all that waits at a bubble sink into it. */
  async absorb(node: string): Promise<void> {
    const waiting = [...this.#packets].filter((packet) => packet.isWaiting && packet.route.edge.to === node);
    await Promise.all(
      waiting.map(async (packet) => {
        if (!document.hidden) await new Promise<void>((resolve) => packet.absorb(resolve));
        this.#remove(packet);
      }),
    );
  }

  clear(): void {
    for (const arrive of this.#travels.values()) arrive(new Error('Sequence cancelled.'));
    for (const packet of this.#packets) this.#remove(packet);
  }

  #remove(packet: Packet): void {
    if (this.#packets.delete(packet)) packet.end();
  }
}
