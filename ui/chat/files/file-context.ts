import type { ChatUpload, FileReference } from '@varnok/desktop/shared/service-records';
import type { Chat } from '../conversation/chat';

/** Files of the conversation: sent with messages, and open beside them. */
export interface ChatFiles {
  /** Answers those that are there; none when they were refused. */
  uploadChatFiles: (files: readonly File[]) => Promise<ChatUpload[]>;
  /** Shows a file and gives the composer its draft. The control gets the focus back afterwards. */
  openChatFile: (reference: FileReference, control?: HTMLElement) => Promise<void>;
  selectFileContext: (reference: FileReference) => void;
  closeFileViewer: () => void;
}

export function createFiles({ store }: Chat): ChatFiles {
  return {
    uploadChatFiles: async () => [],
    openChatFile: async (reference) => store.setState({ file: { reference, wantsDock: false } }),
    selectFileContext: (reference) => store.setState({ file: { reference, wantsDock: false } }),
    closeFileViewer: () => store.setState({ file: undefined }),
  };
}
