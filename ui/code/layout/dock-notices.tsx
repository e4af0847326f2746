import { code, desktop } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { IconButton } from '@varnok/shell/kit/icon-button';
import { useRef } from 'react';
import { useKeysBack } from '../composer/use-keys-back';
import { counted } from '../steps/step-texts';
import { isCovered } from '../workspace/covering';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import type { WorkspaceState } from '../workspace/workspace-state';
import { displayTitle } from './session-labels';

/** What the user has to know before they go on writing. */
export function DockNotices({ folder, conversation }: { folder: string; conversation: string }) {
  const { store, history, canvas } = useWorkspace();
  const notice = useWorkspaceState((state) => state.notice);
  const rewound = useWorkspaceState((state) => (state.rewound?.key === conversation ? state.rewound : undefined));
  const keptIn = useWorkspaceState((state) => state.keptIn.get(conversation));
  const appIssue = useWorkspaceState((state) =>
    state.appIssue?.conversation === conversation ? state.appIssue : undefined,
  );
  const queued = useWorkspaceState((state) => state.queued);
  const isAnswered = useWorkspaceState((state) => state.canvasAnswered === conversation);
  const place = useRef<HTMLDivElement>(null);
  const keys = useKeysBack(() => {
    // The conversation would come over the canvas.
    if (isCovered()) return;
    place.current?.parentElement?.querySelector<HTMLElement>('.composer-editor')?.focus({ preventScroll: true });
  });
  return (
    <div ref={place} className="dock-notices" {...keys}>
      {notice !== undefined && (
        <div className="alert" role="alert">
          <Icon name="circle-alert" />
          <p>{notice}</p>
          <IconButton icon="x" label="Dismiss" onClick={() => store.setState({ notice: undefined })} />
        </div>
      )}
      {isAnswered && (
        <div className="alert" role="status">
          <Icon name="message-square" />
          <p>Varnok has answered</p>
          <button type="button" className="button low" onClick={canvas.openChat}>
            Read
          </button>
          <IconButton icon="x" label="Dismiss" onClick={() => store.setState({ canvasAnswered: undefined })} />
        </div>
      )}
      {rewound && (
        <div className="alert" role="status">
          <Icon name="undo-2" />
          <p>{rewoundText(rewound.files)}</p>
          <button type="button" className="button low" onClick={() => void history.redo()}>
            Undo
          </button>
        </div>
      )}
      {keptIn && (
        <div className="alert" role="status">
          <Icon name="folder" />
          <p>
            What this took away is kept for a month
            {keptIn.files && <small>{keptIn.files}</small>}
          </p>
          <button
            type="button"
            className="button low"
            onClick={() => void store.run(() => desktop.files.openDefault(keptIn.folder))}
          >
            Show files
          </button>
        </div>
      )}
      {appIssue && (
        <div className="alert" role="alert">
          <Icon name="plug" />
          <p>{appIssue.message}</p>
          <button type="button" className="button low" onClick={() => store.openPlugins(appIssue.app)}>
            Open app
          </button>
          <IconButton icon="x" label="Dismiss app notice" onClick={() => store.setState({ appIssue: undefined })} />
        </div>
      )}
      <WaitingSends folder={folder} queued={queued} />
    </div>
  );
}

function rewoundText(files: number): string {
  if (files === 0) return 'Rewound to your message';
  return `Rewound to your message and restored ${counted(files, 'file')}`;
}

/** Messages of this conversation that wait for its folder. */
function WaitingSends({ folder, queued }: { folder: string; queued: WorkspaceState['queued'] }) {
  const { run } = useWorkspace().store;
  const session = useWorkspaceState((state) => state.active.session);
  return queued
    .filter((entry) => entry.session === session)
    .map(({ id, session: owner, text, state, error }) => {
      const request = (method: 'conversations.retry' | 'conversations.cancel') => () =>
        void run(() => code.call(method, { directory: folder, session: owner, id }));
      return (
        <div key={id} className="alert" data-queued={state}>
          <Icon name="clock" />
          <p>
            <span className="cut">{displayTitle(text) ?? 'Message with attachments'}</span>
            <small role="status">{error ?? (state === 'sending' ? 'Sending…' : 'Waiting for this folder')}</small>
          </p>
          {state === 'failed' && (
            <button type="button" className="button low" onClick={request('conversations.retry')}>
              Retry
            </button>
          )}
          {state !== 'sending' && (
            <IconButton icon="x" label="Cancel queued message" onClick={request('conversations.cancel')} />
          )}
        </div>
      );
    });
}
