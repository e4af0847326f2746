import type { ChatError } from '@varnok/shell/errors/error-kinds';
import type { LinkedAppItem } from '../apps/linked-items';
import type { SentPicture } from '../images/sent-images';
import type { ComposerSegment } from '../message/composer-value';
import type { AttachedDocument } from '../records/text-attachments';
import type { ToolStep } from '../steps/tool-step';

/** One request with the agent's work and answer. */
export interface Turn extends SentMessage, TurnWork, TurnEnd {
  id: string;
  /** Milliseconds since the epoch, as are all times. */
  started?: number;
}

/** What the user sent, as it reads. */
export interface SentMessage {
  /** Empty for work that nobody asked for. */
  text: string;
  parts: ComposerSegment[];
  goal?: true;
  appshots?: SentAppshot[];
  /** Comments on elements of web pages. */
  notes?: string[];
  /** Without those that belong to appshots. */
  pictures: SentPicture[];
  /** Names of project files. */
  files: string[];
  attached?: AttachedDocument[];
  /** Names of documents whose content was sent. */
  documents: string[];
  skill?: string;
  skills?: string[];
}

export interface SentAppshot {
  app: string;
  title: string;
  text: string;
  complete: boolean;
  image?: SentPicture;
}

/** Made from the agent's messages when something first asks for it. */
export interface TurnWork {
  readonly blocks: readonly TurnBlock[];
  /** Id of the text block that answers the request. */
  readonly final?: string;
  /** Shown under the answer. */
  readonly sources?: readonly LinkedAppItem[];
}

export type TurnBlock = TextBlock | StepsBlock;
export interface TextBlock {
  kind: 'text';
  id: string;
  text: string;
  completed?: number;
}
interface StepsBlock {
  kind: 'steps';
  id: string;
  steps: readonly ToolStep[];
}

export function stepsOf(blocks: readonly TurnBlock[]): readonly ToolStep[] {
  return blocks.flatMap((block) => (block.kind === 'steps' ? block.steps : []));
}

export interface TurnEnd {
  outcome?: 'succeeded' | 'failed' | 'interrupted';
  finished?: number;
  error?: ChatError;
  /** The agent's message that carries the error. */
  failedMessage?: string;
  /** Paths of the files that were changed. */
  edited?: string[];
  model?: { id: string; effort?: string };
}
