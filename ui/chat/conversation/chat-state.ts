import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import {
  type ChatConversation,
  type ChatPart,
  type ChatSelection,
  type ChatSendRequest,
  type ChatSnapshot,
  type ChatSource,
  type ChatUpload,
  type FileRecord,
  type FileReference,
  isPendingState,
  type WeeklyUsage,
} from '@varnok/desktop/shared/service-records';
import { defaultChatSelection, isTitleRunning } from '@varnok/shell/lib/chat-session';
import { createStore, type StoreApi } from 'zustand/vanilla';

/** Where a draft belongs. */
export interface DraftPlace {
  /** Null: the chat that is still new. */
  conversation: string | null;
  context: FileReference | undefined;
}

/** Files on their way to a draft, which may move meanwhile. */
interface ChatUploads extends DraftPlace {
  id: string;
  names: readonly string[];
}

/** What the composer shows: the draft of the open conversation, or of a file in it. */
interface ComposerState {
  /** The text parts, joined. */
  text: string;
  parts: readonly ChatPart[];
  attachments: readonly ChatUpload[];
  /** Sent, but nobody knows whether it arrived. */
  pending: ChatSendRequest | null;
  /** The file that this draft is about. */
  context: FileReference | undefined;
  /** Raised when the editor has to take its content from `parts` again. */
  resets: number;
}

/** The file in the viewer. */
export interface OpenFile {
  reference: FileReference;
  /** The user wants it beside the conversation; whether there is room is another question. */
  wantsDock: boolean;
  /** A message was sent about it since the user chose it: what the answer makes of it takes its place. */
  isAsked?: boolean | undefined;
  /** Once the viewer has read it. */
  record?: FileRecord;
}

interface ShownSources {
  list: readonly ChatSource[];
  /** Position of the one that was asked for. */
  selected?: number;
}

/** All that Chat knows. It shows one conversation at a time. */
export interface ChatState {
  /** Newest first, as far as it was read. */
  list: readonly ChatConversation[];
  /** The service has older ones. */
  more: boolean;

  /** Null: a new chat that the service doesn't know yet. */
  id: string | null;
  snapshot: ChatSnapshot | null;
  /** The conversation is being read. */
  loading: boolean;
  /** What is being written in place of its title. */
  newTitle: string | undefined;
  /** It was a temporary chat and is over. */
  ended: boolean;
  /** What the connection does; empty when there is nothing to say. */
  connection: string;

  models: readonly ModelEntry[];
  /** Unknown until the models are there. */
  searchAvailable: boolean | undefined;
  imageAvailable: boolean;
  videoAvailable: boolean;
  selection: ChatSelection;

  composer: ComposerState;
  /** Typed while a message is on its way; it moves to the composer as soon as one can write there. */
  writtenAhead: string;
  /** An exclusive task runs; others are refused. */
  busy: boolean;
  /** One for each choice of files. */
  uploading: readonly ChatUploads[];
  /** A recording is being made, written down or waits to be recovered. */
  dictating: boolean;
  /** Text of the alert. */
  error: string;
  file: OpenFile | undefined;
  /** Those of one answer, in a dialog. */
  sources: ShownSources | undefined;
  usage: WeeklyUsage | undefined;
}

type ChatStore = StoreApi<ChatState>;

export const emptyComposer: Omit<ComposerState, 'resets'> = {
  text: '',
  parts: [],
  attachments: [],
  pending: null,
  context: undefined,
};

export function createChatStore(): ChatStore {
  return createStore<ChatState>(() => ({
    list: [],
    more: false,
    id: null,
    snapshot: null,
    loading: true,
    newTitle: undefined,
    ended: false,
    connection: '',
    models: [],
    searchAvailable: undefined,
    imageAvailable: false,
    videoAvailable: false,
    selection: defaultChatSelection,
    composer: { ...emptyComposer, resets: 0 },
    writtenAhead: '',
    busy: false,
    uploading: [],
    dictating: false,
    error: '',
    file: undefined,
    sources: undefined,
    usage: undefined,
  }));
}

/** An answer is on its way. */
export const isRunning = (snapshot: ChatSnapshot | null): boolean =>
  snapshot?.messages.some(({ state }) => isPendingState(state)) ?? false;

/** The service has more to tell about the conversation by itself. */
export const isUnsettled = (snapshot: ChatSnapshot | null): boolean =>
  isRunning(snapshot) || isTitleRunning(snapshot?.conversation.title_state);

/** Files are on their way to the open conversation. */
export const isUploading = ({ uploading, id }: ChatState): boolean =>
  uploading.some(({ conversation }) => conversation === id);

/** Nothing is on its way that another answer, or another version of one, would get mixed up with. */
export const mayAct = (state: ChatState): boolean =>
  !state.busy && !isUploading(state) && !state.dictating && !state.composer.pending && !isRunning(state.snapshot);

/** There is nothing to read yet, or nothing any more. */
export const isEmpty = ({ loading, snapshot, composer }: ChatState): boolean =>
  !loading && !snapshot?.messages.length && !composer.pending;
