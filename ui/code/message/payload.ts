import type { AttachedFile, Mention, SkillRef } from '@varnok/desktop/shared/session-records';
import { blockToken } from './composer-tokens';
import {
  type ComposerBlock,
  type ComposerValue,
  type DraftDocument,
  sliceComposerValue,
  startsWithGoal,
  trimComposerValue,
  trimQuotedValue,
} from './composer-value';

/** What the send pipeline makes a request of. Every mention locates a token in `text`. */
export interface SendPayload {
  kind: 'goal' | 'message';
  /** Of a goal: its objective. */
  text: string;
  skills: SkillRef[];
  files: AttachedFile[];
  /** By the id of the draft image. */
  imageMentions: Record<string, Mention>;
  documents: (DraftDocument & { mention?: Mention })[];
  computer: boolean;
  apps?: string[];
}

export function valueToPayload(value: ComposerValue): SendPayload {
  const isGoal = startsWithGoal(value);
  const { text, blocks } = isGoal
    ? trimQuotedValue(sliceComposerValue(value, value.blocks[0]?.end ?? 0))
    : trimComposerValue(value);

  const payload: SendPayload = {
    kind: isGoal ? 'goal' : 'message',
    text,
    skills: [],
    files: [],
    imageMentions: {},
    documents: [],
    computer: false,
  };
  const apps = new Set<string>();
  for (const block of blocks) {
    const mention = mentionOf(block);
    switch (block.kind) {
      case 'skill': {
        const { id, name, path } = block.skill;
        payload.skills.push({ id, name, ...(path !== undefined && { path }), mention });
        break;
      }
      case 'file':
        payload.files.push({ uri: block.file.uri, name: block.file.name, mention });
        break;
      case 'attachment-image':
        payload.imageMentions[block.id] = mention;
        break;
      case 'attachment-file':
        payload.documents.push({ ...block.file, mention });
        break;
      case 'computer':
        payload.computer = true;
        break;
      case 'app':
        apps.add(block.app.id);
        break;
      // The text alone says it.
      case 'goal':
      case 'canvas':
        break;
      default:
        block satisfies never;
    }
  }
  if (apps.size > 0) payload.apps = [...apps];
  return payload;
}

function mentionOf(block: ComposerBlock): Mention {
  return { start: block.start, end: block.end, text: blockToken(block) };
}
