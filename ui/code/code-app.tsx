import { useEffect, useState } from 'react';
import { trackTokenSelection } from './composer/editor/rendered-tokens';
import { createWorkspace, type Workspace } from './create-workspace';
import { WorkspaceLayout } from './layout/workspace-layout';
import { WorkspaceContext } from './workspace/workspace';

interface CodeAppProps {
  user: { name: string; image: string | null };
}

/** One for all visits: who comes back finds at once what was there. */
let kept: Workspace | undefined;

/** Varnok Code: agents at work on the user's projects. */
export default function CodeApp({ user }: CodeAppProps) {
  const [workspace] = useState(() => (kept ??= createWorkspace()));
  return <WorkspaceScreen workspace={workspace} user={user} />;
}

export function WorkspaceScreen({ workspace, user }: CodeAppProps & { workspace: Workspace }) {
  useEffect(() => workspace.start(), [workspace]);
  useEffect(() => trackTokenSelection(document), []);
  return (
    <WorkspaceContext value={workspace}>
      <WorkspaceLayout user={user} />
    </WorkspaceContext>
  );
}
