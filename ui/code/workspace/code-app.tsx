import { useEffect, useState } from 'react';
import { trackTokenSelection } from '../composer/editor/rendered-tokens';
import { WorkspaceLayout } from '../layout/workspace-layout';
import { createWorkspace, WorkspaceContext } from './workspace';

/** Varnok Code: agents at work on the user's projects. */
export default function CodeApp({ user }: { user: { name: string; image: string | null } }) {
  const [workspace] = useState(createWorkspace);
  useEffect(() => workspace.start(), [workspace]);
  useEffect(() => trackTokenSelection(document), []);
  return (
    <WorkspaceContext value={workspace}>
      <WorkspaceLayout user={user} />
    </WorkspaceContext>
  );
}
