import type { CreateEdge, CreateNode, CreateReference } from '@varnok/desktop/shared/service-records';
import { cancelReason, throwIfCancelled } from './cancelling';
import { type PayloadStream, payloadStream } from './payload-stream';
import { type CreatePayload, hasPayload, mergePayloads, payloadOf, referenceKey, withNodePrompt } from './payloads';
import { type AssetOf, edgesInto, type GraphWalk, placeholderOf, planContracts } from './plan-run';
import { type InputContract, splitPayload, validateInputs, withNodeAttachment } from './run-contracts';

export interface TravelOptions {
  /** It waits at the target until that uses it. */
  retain: boolean;
  forwarded: boolean;
  signal: AbortSignal;
}

export interface SequenceOptions {
  asset: AssetOf;
  signal: AbortSignal;
  /** Content that went through the target and has nowhere to go. */
  unhandled: (node: CreateNode, payload: CreatePayload) => void;
  /** Completes when the payload has arrived. */
  travel: (edge: CreateEdge, payload: CreatePayload, options: TravelOptions) => Promise<void>;
  generate: (node: CreateNode, payload: CreatePayload) => Promise<CreateReference>;
}

/** Lets content flow through the graph up to its target; what the target gives is the answer. */
export async function runSequence(walk: GraphWalk, options: SequenceOptions): Promise<CreatePayload> {
  const { asset, travel, generate } = options;
  const plan = planContracts(walk, asset);
  const controller = new AbortController();
  const { signal } = controller;
  const streams = new Map<string, PayloadStream>();
  /** Made content by the placeholder under which it was planned. */
  const planned = new Map<string, string>();

  const fail = (error: unknown) => {
    if (signal.aborted) return;
    const reason = error instanceof Error ? error : new Error('Sequence failed.');
    controller.abort(reason);
    for (const stream of streams.values()) stream.close(reason);
  };
  const streamOf = (id: string): PayloadStream => {
    const known = streams.get(id);
    if (known) return known;
    const stream = payloadStream();
    streams.set(id, stream);
    const node = walk.nodes.find((each) => each.id === id);
    if (signal.aborted) stream.close(cancelReason(signal));
    else if (node) work(node, stream).catch(fail);
    return stream;
  };

  async function work(node: CreateNode, stream: PayloadStream): Promise<void> {
    const incoming = edgesInto(walk, node);
    const contract = plan.contracts.get(node.id);
    const accepted: CreatePayload[][] = incoming.map(() => []);
    const passed: CreatePayload[] = [];

    const receive = async (edge: CreateEdge, arrived: CreatePayload[]) => {
      for await (const { payload, forwarded } of streamOf(edge.from).read()) {
        const parts = contract ? splitPayload(payload, contract) : { accepted: payload, passing: payloadOf() };
        const takeIn = async () => {
          if (!hasPayload(parts.accepted)) return;
          await travel(edge, parts.accepted, { retain: contract !== undefined, forwarded, signal });
          throwIfCancelled(signal);
          if (node.kind === 'instruction') stream.push(withNodePrompt(node, parts.accepted), true);
          else arrived.push(parts.accepted);
        };
        const passOn = async () => {
          if (!hasPayload(parts.passing)) return;
          await travel(edge, parts.passing, { retain: false, forwarded, signal });
          throwIfCancelled(signal);
          passed.push(parts.passing);
          stream.push(parts.passing, true);
        };
        await Promise.all([takeIn(), passOn()]);
      }
    };
    await Promise.all(incoming.map((edge, at) => receive(edge, accepted[at] ?? [])));
    throwIfCancelled(signal);

    const input = inPlannedOrder(mergePayloads(accepted.flat()), plan.orders.get(node.id) ?? payloadOf(), planned);
    if (node.kind === 'instruction') stream.push(withNodePrompt(node, input));
    else if (!contract) stream.push(payloadOf(requireAsset(node)));
    else if (plan.generating.has(node.id)) stream.push(payloadOf(await make(node, input, contract)));
    else stream.push(payloadOf(asset(node)));

    if (node.id === walk.target && passed.length > 0) options.unhandled(node, mergePayloads(passed));
    stream.close();
  }

  function requireAsset(node: CreateNode): CreateReference {
    const own = asset(node);
    if (!own) throw new Error('The source content is unavailable.');
    return own;
  }

  async function make(node: CreateNode, input: CreatePayload, contract: InputContract): Promise<CreateReference> {
    const complete = withNodeAttachment(node, input, contract);
    validateInputs(node, complete, contract);
    const result = await generate(node, complete);
    throwIfCancelled(signal);
    if (result.kind !== contract.output) throw new Error('This model returned an unexpected content type.');
    planned.set(referenceKey(result), referenceKey(placeholderOf(node, contract)));
    return result;
  }

  const cancel = () => fail(cancelReason(options.signal));
  options.signal.addEventListener('abort', cancel);
  if (options.signal.aborted) cancel();
  try {
    const given: CreatePayload[] = [];
    for await (const { payload } of streamOf(walk.target).read()) given.push(payload);
    return mergePayloads(given);
  } finally {
    options.signal.removeEventListener('abort', cancel);
  }
}

/** Whatever arrives first, a model gets its input as the graph was drawn. What the plan doesn't know comes first. */
function inPlannedOrder(
  { instructions, references }: CreatePayload,
  order: CreatePayload,
  planned: ReadonlyMap<string, string>,
): CreatePayload {
  const texts = order.instructions.map(({ id }) => id);
  const contents = order.references.map(referenceKey);
  const placeOf = (key: string) => contents.indexOf(planned.get(key) ?? key);
  return {
    instructions: instructions.toSorted((a, b) => texts.indexOf(a.id) - texts.indexOf(b.id)),
    references: references.toSorted((a, b) => placeOf(referenceKey(a)) - placeOf(referenceKey(b))),
  };
}
