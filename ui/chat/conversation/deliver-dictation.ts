import type { Deliver } from '@varnok/shell/dictation/dictation';
import type { Chat } from './chat';
import { type ChatDraft, isFileReference, partsOfText, textOf } from './drafts';

/** Characters; a longer draft is shortened by its writer first. */
const LONGEST_DRAFT = 32_000;

/** Puts what was said into the draft for which the recording began, whatever is open by now. */
export function createDelivery(chat: Chat): Deliver {
  const { drafts, temporary } = chat;
  return async ({ id, conversation, fileContext }, transcript, send) => {
    if (temporary.isFinished(conversation)) return;
    const place = { conversation, context: isFileReference(fileContext) ? fileContext : undefined };
    drafts.changeDraft(place, (draft) => (draft.dictation === id ? draft : withSaid(draft, transcript.trim(), id)));
    if (drafts.isInComposer(place)) {
      if (send) await chat.sending.sendChatMessage();
      else chat.focusComposer();
    }
    void chat.history.loadUsage();
  };
}

function withSaid(draft: ChatDraft, said: string, dictation: string): ChatDraft {
  const parts = [...draft.parts, ...partsOfText(draft.text ? `\n${said}` : said)];
  const text = textOf(parts);
  if (text.length > LONGEST_DRAFT) {
    throw new Error('The combined draft is too long. Save the recording and shorten your draft before recovering it.');
  }
  return { ...draft, text, parts, dictation };
}
