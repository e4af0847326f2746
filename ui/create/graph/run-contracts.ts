import type { CreateImageSettings, CreateNode, CreateReference } from '@varnok/desktop/shared/service-records';
import { type CreatePayload, hasPayload, instructionText, payloadOf } from './payloads';

type ReferenceKind = CreateReference['kind'];

/** What a model takes, and what it makes. */
export interface InputContract {
  /** Characters of all instructions together. */
  instruction: { minLength: number; maxLength: number };
  references: readonly ReferenceKind[];
  maxReferences: number;
  /** A reference of this kind has to be the only one. */
  exclusiveReference?: ReferenceKind;
  output: ReferenceKind;
}

const LONGEST_TEXT = 30_000;
const MOST_REFERENCES = 4;

const PICTURE: InputContract = {
  instruction: { minLength: 1, maxLength: LONGEST_TEXT },
  references: ['attachment', 'generated'],
  maxReferences: MOST_REFERENCES,
  output: 'generated',
};
const CLIP: InputContract = {
  instruction: { minLength: 5, maxLength: LONGEST_TEXT },
  references: ['attachment', 'generated', 'video'],
  maxReferences: MOST_REFERENCES,
  exclusiveReference: 'video',
  output: 'video',
};
/** A clip that goes on from another one takes nothing else. */
const CONTINUED_CLIP: InputContract = { ...CLIP, references: ['video'], maxReferences: 1 };

const inputContracts: Readonly<Record<string, InputContract>> = {
  'image:ambrel': PICTURE,
  'image:orlith': PICTURE,
  'video:default': CLIP,
} satisfies Record<`image:${CreateImageSettings['model']}` | 'video:default', InputContract>;

export function inputContractFor({ kind, settings }: CreateNode, payload?: CreatePayload): InputContract {
  const model = settings && 'model' in settings && settings.model;
  const contract = inputContracts[`${kind}:${model || (kind === 'image' ? 'ambrel' : 'default')}`];
  if (!contract) throw new Error('Input capabilities are unavailable for this model.');
  const continues = kind === 'video' && payload?.references.some((reference) => reference.kind === 'video');
  return continues ? CONTINUED_CLIP : contract;
}

/** What the model takes of it, and what passes it by. */
export function splitPayload({ instructions, references }: CreatePayload, contract: InputContract) {
  const isTaken = ({ kind }: CreateReference) => contract.references.includes(kind);
  return {
    accepted: { instructions, references: references.filter(isTaken) },
    passing: payloadOf(...references.filter((reference) => !isTaken(reference))),
  };
}

/** A picture that was attached to the node itself counts while nothing else comes in. */
export function withNodeAttachment(
  { kind, attachment }: CreateNode,
  payload: CreatePayload,
  contract: InputContract,
): CreatePayload {
  const counts = kind === 'image' && attachment && contract.references.includes(attachment.kind);
  return counts && payload.references.length === 0 ? { ...payload, references: [attachment] } : payload;
}

/** Throws what has to be changed before this can be made. */
export function validateInputs(
  node: CreateNode,
  payload: CreatePayload,
  contract: InputContract = inputContractFor(node),
): void {
  const text = instructionText(payload);
  const { minLength, maxLength } = contract.instruction;
  if (text.trim().length < minLength) throw new Error('Connect an instruction with text before sending.');
  if (text.length > maxLength) {
    throw new Error(`Keep connected instructions under ${maxLength.toLocaleString('en')} characters.`);
  }
  if (hasPayload(splitPayload(payload, contract).passing)) {
    throw new Error('This model cannot consume part of its generation input.');
  }
  if (payload.references.length > contract.maxReferences) {
    throw new Error(`This model accepts up to ${contract.maxReferences} references.`);
  }
  const hasExclusive = payload.references.some(({ kind }) => kind === contract.exclusiveReference);
  if (hasExclusive && payload.references.length > 1) throw new Error('Use this reference on its own.');
}
