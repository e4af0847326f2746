import { Icon } from '@varnok/shell/kit/icon';
import { contextMenuHandler, keepNativeMenu, type MenuSpec } from '@varnok/shell/menu/menu-store';
import { useContext, useState } from 'react';
import { AttachedFileCard } from '../composer/attachments/file-card';
import { SentAttachments } from '../composer/attachments/sent-attachments';
import { copyWithBlocks } from '../composer/editor/rendered-tokens';
import { BlockTokenView } from '../composer/editor/token-view';
import { MessageParts } from '../composer/message-parts';
import type { Turn } from '../turns/turn';
import { splitZoneReferences, type ZoneReference } from '../turns/turn-texts';
import { MessageActionsContext, RequestActions } from './turn-actions';
import '@varnok/shell/thread/thread.css';
import './request.css';

/** What the user asked, with all that came along. */
export function Request({ turn }: { turn: Turn }) {
  const available = useContext(MessageActionsContext);
  const [reference, setReference] = useState<ZoneReference>();
  const { id, text, parts, goal, pictures, appshots = [], documents, attached = [], notes = [], skill, skills } = turn;
  const hasWords = Boolean(text || skill || skills?.length);
  const hasDocuments = attached.length + documents.length + notes.length > 0;
  if (!hasWords && !hasDocuments && pictures.length + appshots.length === 0) return null;
  const actions = goal || !id.startsWith('msg_') ? undefined : available;

  const items: MenuSpec['items'] = [
    ...(text
      ? [{ label: 'Copy message', run: () => void navigator.clipboard.writeText(text).catch(() => undefined) }]
      : []),
    ...(actions
      ? [
          'separator' as const,
          { label: 'Rewind to here', run: () => actions.rewind(id) },
          { label: 'Fork from here', run: () => actions.fork(id) },
        ]
      : []),
  ];
  const menu = contextMenuHandler((event) => (keepNativeMenu(event) ? null : { label: 'Message', items }));

  const withReferences = (words: string) =>
    splitZoneReferences(words, pictures).map((segment, at) =>
      segment.reference ? (
        <button key={at} type="button" className="zone-reference" onClick={() => setReference(segment.reference)}>
          {segment.text}
        </button>
      ) : (
        segment.text
      ),
    );

  return (
    <div className="request">
      <SentAttachments
        appshots={appshots}
        images={pictures}
        openReference={reference}
        clearReference={() => setReference(undefined)}
      />
      {hasDocuments && (
        <div className="request-documents">
          {attached.map((file) => (
            <AttachedFileCard key={file.path} file={file} />
          ))}
          {documents.map((name, at) => (
            <span key={at} className="request-chip">
              <Icon name="file-text" size={14} />
              <span className="cut">{name}</span>
            </span>
          ))}
          {notes.map((note, at) => (
            <span key={at} className="request-chip" data-tooltip={note}>
              <Icon name="message-circle" size={14} />
              <span className="cut">{noteLabel(note)}</span>
            </span>
          ))}
        </div>
      )}
      {hasWords && (
        <p onContextMenu={menu} onCopy={copyWithBlocks}>
          {goal && (
            <>
              <BlockTokenView block={{ kind: 'goal' }} />{' '}
            </>
          )}
          <MessageParts parts={parts.length > 0 ? parts : [{ kind: 'text', text }]} renderText={withReferences} />
        </p>
      )}
      {actions && <RequestActions id={id} text={text} actions={actions} />}
    </div>
  );
}

/** The comment itself; its first line names the page. */
function noteLabel(note: string): string {
  return note.split('\n').slice(1).join(' ').trim() || note;
}
