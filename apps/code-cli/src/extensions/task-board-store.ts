import * as v from 'valibot';
import { type StoredValue, storedValue } from './stored-value';

const task = v.object({ id: v.string(), title: v.string(), notes: v.optional(v.string()), done: v.boolean() });
const board = v.object({
  tasks: v.array(task),
  /** Keys of those who may use the board. */
  keys: v.array(v.string()),
});
export type Task = v.InferOutput<typeof task>;
type Board = v.InferOutput<typeof board>;

export type BoardStore = StoredValue<Board>;
export const openBoardStore = (file: string): BoardStore => storedValue(file, board, { tasks: [], keys: [] });

export const taskTitle = v.pipe(v.string(), v.trim(), v.minLength(1), v.maxLength(500));
export const taskNotes = v.optional(v.pipe(v.string(), v.maxLength(5000)));
export const newTask = v.object({ title: taskTitle, notes: taskNotes });
