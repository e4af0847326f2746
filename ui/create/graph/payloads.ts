import type { CreateNode, CreateReference } from '@varnok/desktop/shared/service-records';

/** What flows along a connection. */
export interface CreatePayload {
  /** Each with the id of the node that wrote it. */
  instructions: readonly Instruction[];
  references: readonly CreateReference[];
}
interface Instruction {
  id: string;
  text: string;
}

export const referenceKey = ({ kind, id }: CreateReference) => `${kind}:${id}`;
export const hasPayload = ({ instructions, references }: CreatePayload) =>
  instructions.length > 0 || references.length > 0;
export const payloadOf = (...references: (CreateReference | undefined)[]): CreatePayload => ({
  instructions: [],
  references: references.filter((reference) => reference !== undefined),
});

/** All of them as one. What comes twice keeps its first place and its last value. */
export function mergePayloads(payloads: readonly CreatePayload[]): CreatePayload {
  const instructions = new Map(payloads.flatMap((each) => each.instructions.map((text) => [text.id, text] as const)));
  const references = new Map(
    payloads.flatMap((each) => each.references.map((one) => [referenceKey(one), one] as const)),
  );
  return { instructions: [...instructions.values()], references: [...references.values()] };
}

/** The instructions as one text. */
export const instructionText = ({ instructions }: CreatePayload) =>
  instructions
    .map(({ text }) => text)
    .filter((text) => text.trim())
    .join('\n\n');

/** The payload with what the node itself says, last. */
export function withNodePrompt({ id, prompt = '' }: CreateNode, payload: CreatePayload): CreatePayload {
  if (!prompt.trim()) return payload;
  return mergePayloads([payload, { instructions: [{ id, text: prompt }], references: [] }]);
}
