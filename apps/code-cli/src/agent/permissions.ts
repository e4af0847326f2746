import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { saveJson } from '@varnok/common/atomic-file';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { AlwaysAllowRule } from '@varnok/desktop/shared/code-records';
import { permissionKind } from '@varnok/desktop/shared/permission-kinds';
import type { PermissionProfile, PermissionRule, SessionPermission } from '@varnok/desktop/shared/session-records';
import * as v from 'valibot';
import type { Session } from '../sessions/session';
import { ToolError } from '../tools/tool';
import { answerUser, waitForUser } from './questions';

/** What settings can refuse, in words. */
const REFUSED: Record<string, string> = {
  edit: 'changes to files',
  delete: 'changes to files',
  shell: 'commands',
  external_directory: 'work outside the project folder',
};

interface Decision {
  action: string;
  resources: string[];
  directory: string;
  profile: PermissionProfile;
  rules: AlwaysAllowRule[];
}

/** Whether an action runs, is refused, or needs the user. */
export function decide({ action, resources, directory, profile, rules }: Decision): PermissionRule {
  const kind = permissionKind(action);
  if (profile.mode === 'yolo') return 'allow';
  const custom: Record<string, PermissionRule> = profile.mode === 'custom' ? profile.custom : {};
  // Whoever refuses edits refuses deletions too; whoever allows edits hasn't allowed those.
  if (kind === 'delete' && custom.edit === 'deny') return 'deny';
  const rule = (Object.hasOwn(custom, kind) && custom[kind]) || 'ask';
  if (rule !== 'ask' || resources.length === 0) return rule;
  const known = rules.filter((each) => each.action === kind && (each.directory ?? directory) === directory);
  return resources.every((resource) => known.some((each) => covers(each, resource))) ? 'allow' : 'ask';
}

/** A folder outside covers what lies in it; files to edit, commands and addresses must be the very same. */
function covers(rule: AlwaysAllowRule, resource: string): boolean {
  if (rule.resource === resource) return true;
  return rule.action === 'external_directory' && isAbsolute(rule.resource) && isInside(rule.resource, resource);
}

/** Actions the user allowed for good. */
export interface SavedRules {
  /** What a conversation may do besides, by its id: until its permissions are chosen anew, or the host ends. */
  forConversation: Map<string, Set<string>>;
  list(): AlwaysAllowRule[];
  add(directory: string, action: string, resources: string[]): Promise<void>;
  forget(id: string): Promise<void>;
}

const ruleList = v.array(
  v.object({ id: v.string(), directory: v.nullable(v.string()), action: v.string(), resource: v.string() }),
);

export async function openSavedRules(config: string): Promise<SavedRules> {
  const file = join(config, 'permissions.json');
  const writes = createSerialQueue();
  let rules: AlwaysAllowRule[] = await readFile(file, 'utf8')
    .then((text) => v.parse(ruleList, JSON.parse(text)))
    // Without rules the user is asked again, which is the safe side.
    .catch(() => []);
  const change = (make: (rules: AlwaysAllowRule[]) => AlwaysAllowRule[]) =>
    writes.run(file, async () => {
      const next = make(rules);
      await saveJson(file, next);
      rules = next;
    });
  return {
    forConversation: new Map(),
    list: () => rules,
    add: (directory, action, resources) =>
      change((all) => [
        ...all,
        ...resources.map((resource) => ({ id: randomUUID(), directory, action: permissionKind(action), resource })),
      ]),
    forget: (id) => change((all) => all.filter((rule) => rule.id !== id)),
  };
}

const decideNow = (
  { records }: Session,
  rules: SavedRules,
  { action, resources }: Pick<SessionPermission, 'action' | 'resources'>,
) =>
  decide({
    action,
    resources,
    directory: records.project ?? records.directory,
    profile: records.permissions,
    rules: rules.list(),
  });

/** Changes what a session may do, and answers the questions that this makes needless. */
export function changePermissions(session: Session, rules: SavedRules, permissions: PermissionProfile): void {
  session.keep({ set: { permissions } });
  // Whoever turns the questions on again wants to be asked.
  rules.forConversation.delete(session.id);
  for (const request of session.live.permissions) {
    if (decideNow(session, rules, request) === 'allow') answerUser(session, request.id, 'once');
  }
}

/** A question of a subagent as the session that started it shows it, which knows nothing of the subagent's calls. */
function named({ source, ...permission }: SessionPermission, subagent: string, session: Session): SessionPermission {
  const asks = `The subagent “${subagent}” asks.`;
  const { message, varnokApp } = permission;
  const reply = source && session.message(source.messageID);
  const call = reply?.type === 'assistant' ? reply.content.find(({ id }) => id === source?.id) : undefined;
  const input = varnokApp && call?.type === 'tool' ? [JSON.stringify(call.state.input, null, 2)] : undefined;
  return { ...permission, resources: input ?? permission.resources, message: message ? `${message}\n${asks}` : asks };
}

/** Completes when the action may run; else throws what the model should know. */
export async function askPermission(
  session: Session,
  rules: SavedRules,
  request: Omit<SessionPermission, 'id'>,
  signal: AbortSignal,
  enter: (status: 'queued' | 'running') => void = () => {},
): Promise<void> {
  const decision = decideNow(session, rules, request);
  if (decision === 'allow') return;
  if (decision === 'deny') {
    const what = REFUSED[permissionKind(request.action)] ?? 'this';
    throw new ToolError(`The user’s settings don’t allow ${what}. Go on without it, and say what that leaves undone.`);
  }
  const permission: SessionPermission = { ...request, id: `per_${randomUUID()}` };
  enter('queued');
  const answer = await waitForUser(session, permission.id, signal, {
    show: (asked, subagent) =>
      asked.show({
        permissions: [...asked.live.permissions, subagent ? named(permission, subagent, session) : permission],
      }),
    hide: (asked) => asked.show({ permissions: asked.live.permissions.filter(({ id }) => id !== permission.id) }),
  });
  enter('running');
  if (answer === 'always') {
    await rules.add(session.records.project ?? session.directory, request.action, request.resources);
  }
  if (answer !== 'once' && answer !== 'always') {
    throw new ToolError('The user did not allow this. Don’t try it another way; go on without it or ask.');
  }
}
