import type { BusyFolder, SendMode } from './submit';

interface BusyFolderCardProps {
  busyFolder: BusyFolder;
  /** Neither a goal nor the Computer can wait. */
  canWait: boolean;
  submit: (mode: SendMode) => void;
  cancel: () => void;
}

/** Two tasks would change the same files, so the user says how the second one runs. */
export function BusyFolderCard({ busyFolder: { worktree }, canWait, submit, cancel }: BusyFolderCardProps) {
  return (
    <div className="busy-folder" role="group" aria-label="Run this task">
      <p>
        <strong>Another task is using this folder</strong>
        {worktree
          ? 'A worktree starts from the current commit. Uncommitted changes stay in this folder.'
          : 'Send your message when this folder is free.'}
      </p>
      <button type="button" className="button low quiet" onClick={cancel}>
        Cancel
      </button>
      {canWait && (
        <button type="button" className="button low" onClick={() => submit('wait')}>
          Send when ready
        </button>
      )}
      {worktree && (
        <button type="button" className="button low primary" onClick={() => submit('worktree')}>
          Run in a worktree
        </button>
      )}
    </div>
  );
}
