/*
 * Lets an agent use the apps a user has connected, through three tools: one lists actions, one
 * runs those that read, one runs those that write. Both running tools take the same path: find the
 * app, find the action in its list, check that the tool fits, ask the user if it writes, then run
 * it. Connections are read anew for each call, so an app disconnected in mid-conversation is no
 * longer found.
 */
import { isRecord } from '@varnok/desktop/shared/values';
import { type Tool, type ToolCall, ToolError, type ToolProvider, type ToolResult } from '../tools/tool';
import { type AppAction, AppFailure } from './app';
import { apps, type ConnectedApp } from './apps';

/** The names tell the page what a step does, and whether it changes something. */
const FIND = 'varnok-apps_find_actions';
const READ = 'varnok-apps_read_action';
const WRITE = 'varnok-apps_w-run_action';

const app = { type: 'string', description: 'ID of a connected app' };
const parameters = {
  type: 'object',
  required: ['app', 'action'],
  properties: {
    app,
    action: { type: 'string', description: `Name of an action, from ${FIND}` },
    arguments: { type: 'object' },
  },
};

const findActions: Tool = {
  name: FIND,
  description: 'What can be done in the user’s connected apps, with the arguments each action takes.',
  parameters: { type: 'object', properties: { app } },
  together: true,
  async run(input, { host }) {
    // Without `app` all connected apps are searched; an id that matches none gives an empty list,
    // not a failure.
    const found = (await apps(host).connected()).filter((each) => input.app === undefined || each.app.id === input.app);
    const unavailable: string[] = [];
    const actions = await Promise.all(
      found.map(async ({ app: { id, actions: list }, key }) => {
        // A failing list counts as empty, since one rejection would fail the whole `Promise.all`
        // and hide the other apps. An app that answers with no actions ends up in `unavailable` as
        // well.
        const known = await list(key).catch(() => []);
        if (known.length === 0) unavailable.push(id);
        return known.map(({ name, description, write, parameters: takes }) => ({
          app: id,
          action: name,
          description,
          tool: write ? WRITE : READ,
          arguments: takes,
        }));
      }),
    );
    return { content: JSON.stringify({ actions: actions.flat(), ...(unavailable.length > 0 && { unavailable }) }) };
  },
};

const readAction: Tool = {
  name: READ,
  description: 'Run an action that only reads in a connected app.',
  parameters,
  run: (input, call) => runAction(input, call, false),
};

const runWriteAction: Tool = {
  name: WRITE,
  description: 'Run an action that changes something in a connected app. The user is asked first.',
  parameters,
  changes: true,
  run: (input, call) => runAction(input, call, true),
};

async function runAction(input: Record<string, unknown>, call: ToolCall, write: boolean): Promise<ToolResult> {
  const { host } = call;
  try {
    const connected = await find(input, call);
    const action = (await connected.app.actions(connected.key)).find(({ name }) => name === input.action);
    if (!action) {
      throw new AppFailure(`${connected.app.name} has no action of this name. Use ${FIND}.`, 'action_unavailable');
    }
    // Must come before the question and the run, or a change could pass as reading. The other way
    // round is let through: a reading action given to the writing tool runs without a question.
    if (action.write && !write) throw new ToolError(`This action changes something. Use ${WRITE} for it.`);
    if (action.write) await ask(connected, action, call);
    // Anything but a record counts as no arguments.
    const given = isRecord(input.arguments) ? input.arguments : {};
    const result = await apps(host).run(connected, action, given);
    return { content: typeof result === 'string' ? result : JSON.stringify(result) };
  } catch (error) {
    // Only an `AppFailure` is reworded, for instance to `{"varnokAppFailure":"expired"} This app
    // is not connected…`. The `ToolError` thrown above and whatever `ask` rejects with pass
    // unchanged.
    if (!(error instanceof AppFailure)) throw error;
    // The page looks for this mark; it has no blanks.
    throw new ToolError(
      error.code ? `${JSON.stringify({ varnokAppFailure: error.code })} ${error.message}` : error.message,
    );
  }
}

async function find(input: Record<string, unknown>, { host }: ToolCall): Promise<ConnectedApp> {
  // `input.app` is unchecked input; a missing or non-text value equals no id and ends in the same
  // failure.
  const found = (await apps(host).connected()).find((each) => each.app.id === input.app);
  if (!found) throw new AppFailure('This app is not connected. Ask the user to connect it under Plugins.', 'expired');
  return found;
}

function ask({ app: { id, name }, account }: ConnectedApp, action: AppAction, call: ToolCall): Promise<void> {
  return call.allow({ action: WRITE, resources: [action.name], varnokApp: { id, name, accountLabel: account } });
}

export const appProvider: ToolProvider = {
  async tools({ host }) {
    // Without a connection the agent gets neither tools nor instructions.
    return (await apps(host).connected()).length > 0 ? [findActions, readAction, runWriteAction] : [];
  },
  async instructions({ host }) {
    const connected = await apps(host).connected();
    if (connected.length === 0) return '';
    const names = connected.map((each) => `${each.app.name} (${each.app.id})`).join(', ');
    return (
      `The user has connected these apps: ${names}. In their messages, [@Name](varnok://app/id) stands for one. ` +
      `Look up its actions with ${FIND} before you use it.`
    );
  },
  appIssue: ({ host }, ids) => apps(host).issue(ids),
};
