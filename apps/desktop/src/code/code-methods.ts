const verbs = {
  host: 'info',
  settings: 'read write',
  permissions: 'saved forget',
  models: 'catalog efforts',
  project: 'open sessions execution worktree',
  session: `open rename archive delete duplicate new send cancelSend queue cancelQueued interrupt reply
    setMode setPermissions command goal diff undo redo compact retry aside children childView childStop
    prepareRevert revert fork replyForm cancelForm`,
  files: 'find',
  vcs: 'branch',
  browser: 'attach detach',
  projects: 'known',
  skills: 'read edit list create import toggle featured search details install readDetected',
  terminal: 'open write resize close',
  apps: 'list catalog capabilities connect status cancel disconnect open',
  mcp: 'list save toggle retry remove logout signIn signInCode',
  conversations: 'draft create checkDraftApp list views enqueue cancel retry visible',
};

/** What the page may ask of the Code host. */
export const codeMethods: ReadonlySet<string> = new Set(
  Object.entries(verbs).flatMap(([group, names]) => names.split(/\s+/).map((verb) => `${group}.${verb}`)),
);
