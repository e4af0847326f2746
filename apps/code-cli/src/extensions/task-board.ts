import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import * as v from 'valibot';
import { type App, type AppAction, AppFailure } from './app';
import { openBoardPages } from './task-board-pages';
import { newTask, openBoardStore, taskNotes, taskTitle } from './task-board-store';

/*
 * An app that needs no account anywhere: a board of tasks on this computer, with a
 * page of its own in the browser. It knows who may use it by keys it gave out, so
 * access can be taken away on its page too.
 */

const changes = v.object({
  id: v.string(),
  title: v.optional(taskTitle),
  notes: taskNotes,
  done: v.optional(v.boolean()),
});
const one = v.object({ id: v.string() });

export function createTaskBoard(data: string): App {
  const store = openBoardStore(join(data, 'apps/task-board.json'));
  const pages = openBoardPages(store);

  const mustExist = async (id: string) => {
    const found = (await store.read()).tasks.find((each) => each.id === id);
    if (!found) throw new AppFailure('There is no task with this ID. List the tasks to find the right one.');
    return found;
  };
  const texts = { title: { type: 'string' }, notes: { type: 'string' } };
  const id = { id: { type: 'string', description: 'From the list of tasks' } };
  const actions: AppAction[] = [
    {
      name: 'TASKBOARD_LIST_TASKS',
      description: 'All tasks on the board, and the address of its page.',
      parameters: { type: 'object', properties: {} },
      run: async () => ({ tasks: (await store.read()).tasks, page: await pages.address() }),
    },
    {
      name: 'TASKBOARD_CREATE_TASK',
      description: 'Put a new task on the board.',
      write: true,
      parameters: { type: 'object', required: ['title'], properties: texts },
      async run(input) {
        const made = { id: randomUUID().slice(0, 8), ...read(newTask, input), done: false };
        await store.change((old) => ({ ...old, tasks: [...old.tasks, made] }));
        return made;
      },
    },
    {
      name: 'TASKBOARD_UPDATE_TASK',
      description: 'Change a task, or mark it as done.',
      write: true,
      parameters: { type: 'object', required: ['id'], properties: { ...id, ...texts, done: { type: 'boolean' } } },
      async run(input) {
        const wanted = read(changes, input);
        const changed = { ...(await mustExist(wanted.id)), ...wanted };
        await store.change((old) => ({
          ...old,
          tasks: old.tasks.map((each) => (each.id === wanted.id ? { ...each, ...wanted } : each)),
        }));
        return changed;
      },
    },
    {
      name: 'TASKBOARD_DELETE_TASK',
      description: 'Take a task off the board for good.',
      write: true,
      parameters: { type: 'object', required: ['id'], properties: id },
      async run(input) {
        const gone = await mustExist(read(one, input).id);
        await store.change((old) => ({ ...old, tasks: old.tasks.filter((each) => each.id !== gone.id) }));
        return { deleted: gone };
      },
    },
  ];
  return {
    id: 'taskboard',
    name: 'Task board',
    description: 'A board of tasks on this computer. It needs no account, so you can try out how apps work.',
    actions: async () => actions,
    examples: [
      { title: 'Find my open tasks', description: 'And suggest where to begin', write: false },
      { title: 'Put what is left to do on my board', description: 'As this project stands now', write: true },
      { title: 'Tick off what is solved', description: 'By what the last commit changed', write: true },
    ],
    signIn: (done) => pages.askForAccess(done),
    async accepts(key) {
      return (await store.read()).keys.includes(key);
    },
    signOut: (key) => store.change((old) => ({ ...old, keys: old.keys.filter((each) => each !== key) })),
    close: () => pages.close(),
  };
}

function read<Input extends v.GenericSchema>(schema: Input, input: unknown): v.InferOutput<Input> {
  const { success, output, issues } = v.safeParse(schema, input);
  if (success) return output;
  throw new AppFailure(`The input “${v.getDotPath(issues[0]) ?? ''}” is missing or has the wrong form.`);
}
