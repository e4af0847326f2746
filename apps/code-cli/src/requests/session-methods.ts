import type { SendReply } from '@varnok/desktop/shared/code-records';
import * as v from 'valibot';
import { PAUSED_BY_USER } from '../agent/goals';
import { changePermissions } from '../agent/permissions';
import { answerUser, skipForm } from '../agent/questions';
import { answerAside } from '../agent/side-question';
import { openSubagent, subagentsOf } from '../agent/subagents';
import type { CodeHost } from '../host/code-host';
import { mustBeFolder } from '../host/folders';
import { directory, folderSession, type MethodGroup, method, modelChoice, optional, sentMessage } from '../host/method';
import { permissionProfile } from '../host/settings';
import { changesBetween, filesMustRest, filesToRestore, fork, redo, stepBack, undo } from '../sessions/history';
import { deliver, giveBack, hasArrived, userMessage } from '../sessions/sending';
import type { Session } from '../sessions/session';
import { subagentView } from '../sessions/session-view';
import { titleOf, titleOfFork } from '../sessions/title';
import { firstAnswer } from '../tools/tool';
import { endTerminals } from '../workspace/terminals';
import { commandMessage } from './commands';

const text = v.string();
const inFolder = v.object({ directory, id: text });
const messageIn = v.object({ directory, session: text, id: text });
const answerTo = v.object({ directory, session: optional(text), id: text, child: optional(text) });
const sending = v.object({ ...sentMessage.entries, choice: modelChoice });

interface Target {
  session: Session;
  /** Made for this very message. */
  isNew: boolean;
}

/** The session that a message goes to, unless an app it names needs attention first. */
async function target(
  host: CodeHost,
  { directory, session, id: message, computerSession, apps }: v.InferOutput<typeof sentMessage>,
  title: string,
): Promise<Target | { reply: SendReply }> {
  if (apps.length > 0) {
    const appIssue = await firstAnswer(host, (provider) => provider.appIssue?.({ host, directory }, apps));
    if (appIssue) return { reply: { appIssue } };
  }
  // Its first try may have made a session before the answer got lost.
  const earlier =
    message &&
    (host.sessions.summaries().find((row) => row.lastMessage === message)?.id ??
      host.waitingSends.list().find((each) => each.id === message)?.session);
  const id = computerSession ?? session ?? earlier;
  const found = id ? await host.sessions.open(id) : undefined;
  // Computer makes its session before there is a message to name it after.
  if (found && id === computerSession && found.messages.length === 0) found.keep({ set: { title } });
  await mustBeFolder(found?.directory ?? directory);
  return { session: found ?? host.folders.createSession(directory, title), isNew: !found };
}

/** On a full disk a session may be made, but have no room for its message: sent again, that begins as it did now. */
async function give(host: CodeHost, { session, isNew }: Target, deliver: () => Promise<void>): Promise<SendReply> {
  try {
    await deliver();
    return { session: session.id };
  } catch (error) {
    if (isNew && session.messages.length === 0) {
      const { directory, mode, permissions } = session.records;
      await host.conversations.remove(session.id).catch(() => {});
      host.folders.changeDraft(directory, { mode, permissions });
    }
    throw error;
  }
}

/** A question of the session itself or of one of its subagents. */
async function asked(host: CodeHost, { directory, session, child }: v.InferOutput<typeof answerTo>): Promise<Session> {
  const id = session ?? (await host.folders.open(directory)).current;
  if (!id) throw new Error('This question is no longer open.');
  return child ? openSubagent(host, id, child) : host.sessions.open(id);
}

/** A task goes on only where it can work, and where no other task does. */
async function mustBeFree(host: CodeHost, session: Session): Promise<void> {
  const { id, directory } = session;
  await mustBeFolder(directory);
  filesMustRest(session);
  if (host.folders.isBusy(directory, id)) throw new Error('Another task is using the folder.');
}

/** A session and its subagents at work: what the user sets counts for all of them. */
async function withSubagents(host: CodeHost, id: string): Promise<Session[]> {
  const subagents = host.work.running().filter(({ records }) => records.parent === id);
  return [await host.sessions.open(id), ...subagents];
}

export const sessionMethods = {
  'session.open': method(inFolder, async ({ id }, host) => {
    const session = await host.sessions.open(id);
    await host.conversations.bringBack(id);
    host.folders.show(session);
  }),
  'session.new': method(v.object({ directory, from: optional(directory) }), async ({ directory, from }, host) => {
    await mustBeFolder(directory);
    if (from) host.folders.changeDraft(directory, { permissions: undefined, ...host.folders.takeDraft(from) });
    host.folders.showDraft(directory);
  }),
  'session.rename': method(
    v.object({ directory, id: text, title: v.pipe(text, v.trim(), v.minLength(1), v.maxLength(200)) }),
    async ({ id, title }, host) => {
      (await host.sessions.open(id)).keep({ set: { title } });
      await host.sessions.update(id, { title });
    },
  ),
  'session.duplicate': method(inFolder, async ({ id }, host) => {
    const { records } = await host.sessions.open(id);
    const copy = await host.sessions.copy(id, titleOfFork(records.title, host.sessions.summaries()));
    host.folders.show(copy);
    return copy.id;
  }),
  'session.archive': method(inFolder, ({ id }, { conversations }) => conversations.archive(id)),
  'session.delete': method(inFolder, async ({ id }, host) => {
    const row = host.sessions.summary(id);
    await host.conversations.remove(id);
    if (row) endTerminals(host, row);
  }),

  'session.send': method(sending, async (params, host): Promise<SendReply> => {
    const message = userMessage(params);
    const to = await target(host, params, titleOf(message));
    if ('reply' in to) return to.reply;
    return give(host, to, () => deliver(host, to.session, message, params.choice));
  }),
  'conversations.enqueue': method(sending, async (params, host): Promise<SendReply> => {
    const message = userMessage(params);
    const to = await target(host, params, titleOf(message));
    if ('reply' in to) return to.reply;
    return give(host, to, () => host.waitingSends.add(to.session, message, params.choice));
  }),
  'conversations.retry': method(messageIn, ({ id }, { waitingSends }) => waitingSends.retry(id)),
  'conversations.cancel': method(messageIn, async ({ session: from, id }, { sessions, waitingSends }) => {
    const session = await sessions.open(from);
    const message = waitingSends.of(from).find((each) => each.id === id);
    if (!message) return;
    giveBack(session, message);
    await waitingSends.cancel(id);
  }),
  'session.queue': method(v.object({ ...sentMessage.entries, session: text }), async (params, host) => {
    const session = await host.sessions.open(params.session);
    const message = userMessage(params);
    if (!hasArrived(session, message.id)) host.work.follow(session, message);
  }),
  'session.cancelQueued': method(messageIn, async ({ session: from, id }, host) => {
    const session = await host.sessions.open(from);
    const message = session.records.queue.find((each) => each.id === id);
    if (message) giveBack(session, message);
  }),
  'session.forgetReturned': method(messageIn, async ({ session: from, id }, host) => {
    const session = await host.sessions.open(from);
    const { returned = [] } = session.records;
    session.keep({ set: { returned: returned.filter((message) => message.id !== id) } });
  }),
  'session.command': method(
    v.object({ ...sending.entries, text: v.optional(text, ''), name: text, args: v.optional(text, '') }),
    async (params, host): Promise<SendReply> => {
      const { name, args } = params;
      const { title, text, metadata } = commandMessage(name, args);
      const message = { ...userMessage({ ...params, text }), metadata: { ...metadata, title } };
      const to = await target(host, params, titleOf(message));
      if ('reply' in to) return to.reply;
      return give(host, to, () => deliver(host, to.session, message, params.choice));
    },
  ),

  'session.interrupt': method(folderSession, async ({ session }, host) => {
    const working = host.sessions.loaded(session);
    if (working) host.work.interrupt(working);
  }),
  'session.retry': method(folderSession, async ({ session: id }, host) => {
    const session = await host.sessions.open(id);
    await mustBeFree(host, session);
    host.work.resume(session);
  }),
  'session.compact': method(folderSession, async ({ session }, host) =>
    host.work.compact(await host.sessions.open(session)),
  ),
  'session.setMode': method(
    v.object({ directory, session: optional(text), mode: v.picklist(['build', 'plan']) }),
    async ({ directory, session, mode }, host) => {
      if (session) for (const each of await withSubagents(host, session)) each.keep({ set: { mode } });
      else host.folders.changeDraft(directory, { mode });
    },
  ),
  'session.setPermissions': method(
    v.object({ directory, session: optional(text), profile: permissionProfile }),
    async ({ directory, session, profile: permissions }, host) => {
      if (session) {
        for (const each of await withSubagents(host, session)) changePermissions(each, host.rules, permissions);
      } else host.folders.changeDraft(directory, { permissions });
    },
  ),

  'session.reply': method(
    v.object({ ...answerTo.entries, decision: v.picklist(['once', 'always', 'reject']) }),
    async (params, host) => answerUser(await asked(host, params), params.id, params.decision),
  ),
  'session.replyForm': method(v.object({ ...answerTo.entries, answer: v.unknown() }), async (params, host) =>
    answerUser(await asked(host, params), params.id, params.answer),
  ),
  'session.cancelForm': method(answerTo, async (params, host) => skipForm(await asked(host, params), params.id)),
  'session.goal': method(
    v.object({ ...folderSession.entries, action: optional(v.picklist(['pause', 'resume', 'clear'])) }),
    async ({ session: id, action }, host) => {
      const session = await host.sessions.open(id);
      const { goal } = session.records;
      if (!action) return goal;
      if (!goal) throw new Error('Set a goal in this session first.');
      if (action === 'clear') session.keep({ set: { goal: null } });
      else if (action === 'pause') {
        const { objective, since } = goal;
        session.keep({ set: { goal: { objective, since, status: 'paused', reason: PAUSED_BY_USER } } });
      } else {
        const rests = () => !host.work.running().includes(session);
        if (rests()) await mustBeFree(host, session);
        session.keep({ set: { goal: { objective: goal.objective, status: 'active', since: Date.now() } } });
        if (rests()) host.work.resume(session);
      }
      return undefined;
    },
  ),

  'session.diff': method(
    v.object({ ...folderSession.entries, from: text, to: optional(text) }),
    async ({ session, from, to }, host) => changesBetween(host, await host.sessions.open(session), from, to),
  ),
  'session.undo': method(folderSession, async ({ session }, host) => undo(host, await host.sessions.open(session))),
  'session.redo': method(folderSession, async ({ session }, host) => redo(host, await host.sessions.open(session))),
  'session.prepareRevert': method(messageIn, async ({ session, id }, host) => ({
    id,
    files: await filesToRestore(await host.sessions.open(session), id),
  })),
  'session.revert': method(messageIn, async ({ session, id }, host) =>
    stepBack(host, await host.sessions.open(session), id),
  ),
  'session.fork': method(messageIn, async ({ session, id }, host) => {
    const answer = await fork(host, await host.sessions.open(session), id);
    host.folders.show(await host.sessions.open(answer.session));
    return answer;
  }),
  'session.aside': method(
    v.object({ ...folderSession.entries, question: text, short: v.optional(v.boolean()) }),
    async ({ session, question, short }, host) =>
      answerAside(host, await host.sessions.open(session), question, { short }),
  ),
  'session.children': method(folderSession, ({ session }, host) => subagentsOf(host, session)),
  'session.childView': method(v.object({ ...folderSession.entries, child: text }), async ({ session, child }, host) =>
    subagentView(await openSubagent(host, session, child)),
  ),
  'session.childStop': method(v.object({ ...folderSession.entries, child: text }), async ({ session, child }, host) =>
    host.work.interrupt(await openSubagent(host, session, child)),
  ),
} satisfies MethodGroup;
