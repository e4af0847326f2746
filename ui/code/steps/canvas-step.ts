/*
 * Words canvas tool calls as a verb and a subject, and sums up a group of such calls in one
 * phrase. For a single call the output is parsed once it has finished, the entry of `DESCRIBE` for
 * its action builds the wording, and the state picks the form to show. After that the finished
 * call adds names to the map its caller passed in, so later calls with the same map can show them.
 * The group summary needs no names: it looks at the actions and outcomes of the steps.
 */
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { type CanvasNames, cleanCanvasName, cleanNameList, harvestCanvasNames, recordsOf } from './canvas-names';
import { counted, nonBlankStrings, parseJsonObject } from './step-texts';
import {
  CANVAS_READ_ACTIONS,
  CANVAS_WRITE_ACTIONS,
  type CanvasAction,
  type StepState,
  type StepWords,
} from './tool-vocabulary';

interface CanvasToolDescription {
  action: CanvasAction;
  verb: string;
  subject: string;
  /** Names of the output's pictures, in their order. */
  imageNames?: string[];
}

/**
 * What an entry of `DESCRIBE` gets to work with. `result` is an empty object while a call runs,
 * after it failed or when its output can't be parsed, so entries can read its fields without a
 * check and fall back to the input.
 */
interface Call {
  input: Record<string, unknown>;
  /** Of a finished call, when it is readable. */
  result: Record<string, unknown>;
  /** The known name of an id. */
  known: (id: unknown) => string | undefined;
}
/**
 * The words come in three forms, of which the caller picks one by state. A missing subject becomes
 * an empty string; a missing list of image names also decides whether names are harvested.
 */
type Description = [words: StepWords, subject?: string, imageNames?: string[]];

/** Says what a canvas tool does, by name where one is known; a finished call teaches further names. */
export function describeCanvasTool(
  action: CanvasAction,
  state: StepState,
  input: Record<string, unknown>,
  output: string,
  names: CanvasNames,
): CanvasToolDescription {
  // State 1 is a finished call, 0 a running one and 2 a failed one, in the order that `words`
  // returns its forms.
  const result = state === 1 ? parseJsonObject(output) : undefined;
  const known = (id: unknown) => (typeof id === 'string' ? names.get(id) : undefined);
  const [words, subject = '', imageNames] = DESCRIBE[action]({ input, result: result ?? {}, known });
  // A description with image names, even an empty list of them, keeps its result out of the
  // general harvest. The wording is complete before anything is learnt, so `known` answers here
  // with names from before this call.
  const learns = imageNames === undefined;
  // The harvest doesn't look into `items`, so the names of variants have to be picked up
  // separately.
  if (action === 'variants') learnVariants(result, names);
  if (learns && state === 1) harvestCanvasNames(action, input, result, names);
  return { action, verb: words[state], subject, imageNames };
}

function words(running: string, done: string, verb: string, object = ''): StepWords {
  // An empty object adds no trailing space. With `canvas` the forms are `Reading canvas`, `Read
  // canvas` and `Could not read canvas`.
  const rest = object && ` ${object}`;
  return [running + rest, done + rest, `Could not ${verb}${rest}`];
}

/** By its name, else by what it is. */
function named(running: string, done: string, verb: string, name: string | undefined, kind: string): Description {
  // A name replaces the kind instead of joining it: `Drawing` with the subject `Home`, or `Drawing
  // on canvas` with no subject.
  return name ? [words(running, done, verb), name] : [words(running, done, verb, kind)];
}

function nameIn(value: unknown): string | undefined {
  return isPlainObject(value) ? cleanCanvasName(value.name) : undefined;
}

/**
 * The `Record` type demands an entry for each canvas action, so a new action doesn't compile until
 * it has its wording here.
 */
const DESCRIBE: Record<CanvasAction, (call: Call) => Description> = {
  list: () => [words('Listing', 'Listed', 'list', 'canvases')],
  context: ({ input, result, known }) => [
    words('Reading', 'Read', 'read', 'canvas'),
    nameIn(result.canvas) ?? known(input.canvas_id),
  ],
  get_tree: describeTree,
  create_frame: ({ input, result }) => [
    words('Creating', 'Created', 'create', 'frame'),
    nameIn(result.frame) ?? nameIn(input),
  ],
  create_layer: ({ input, result }) => {
    const name = cleanCanvasName(result.layer_name) ?? nameIn(result.layer) ?? nameIn(input.layer);
    return named('Creating', 'Created', 'create', name, 'layer');
  },
  variants: ({ result }) => {
    const items = recordsOf(result.items);
    const ready = items.filter(({ status }) => status === 'ready').length;
    // Three ready items among four read `3 of 4`. Without items, as while the call runs, the
    // subject stays empty rather than saying `0 of 0`.
    return [words('Drawing', 'Drew', 'draw', 'variants'), items.length > 0 ? `${ready} of ${items.length}` : ''];
  },
  write_sections: ({ input, result, known }) => {
    const name =
      cleanCanvasName(result.frame_name) ??
      nameIn(input.frame) ??
      known(input.frame_id) ??
      cleanNameList(result.target_names)[0];
    return named('Drawing', 'Drew', 'draw', name, optionalString(input.frame_id) ? 'frame' : 'on canvas');
  },
  edit_layers: ({ input, result, known }) => {
    const patches = recordsOf(input.patches);
    const updated = nonBlankStrings(result.updated_ids);
    // Until updated ids come back the patches are counted instead, so a running call with two
    // patches already reads `Editing 2 layers`. Above one, the number takes the place of the name.
    const count = updated.length || patches.length;
    const name =
      cleanNameList(result.target_names)[0] ??
      cleanCanvasName(patches[0]?.rename) ??
      known(updated[0] ?? patches[0]?.layer_id);
    return named('Editing', 'Edited', 'edit', count > 1 ? `${count} layers` : name, 'layer');
  },
  duplicate_frame: ({ input, result, known }) => [
    words('Duplicating', 'Duplicated', 'duplicate', 'frame'),
    nameIn(result.frame) ?? nameIn(input) ?? known(input.frame_id),
  ],
  delete_layers: ({ input, result, known }) => {
    const deleted = nonBlankStrings(result.deleted_ids);
    // The ids reported as deleted win over those asked for, which serve while the result is still
    // empty.
    const ids = deleted.length > 0 ? deleted : nonBlankStrings(input.ids);
    const name = cleanNameList(result.deleted_names)[0] ?? known(ids[0]);
    return named('Deleting', 'Deleted', 'delete', ids.length > 1 ? `${ids.length} layers` : name, 'layer');
  },
  capture: ({ input, result, known }) => {
    // The first usable id decides between layer and canvas wording. A frame counts as a target
    // too, so an unnamed frame reads `Capturing layer`.
    const target = [input.frame_id, input.layer_id, input.target_id].find(optionalString);
    const name = target
      ? (cleanCanvasName(result.frame_name) ?? cleanCanvasName(result.layer_name) ?? known(target))
      : (cleanCanvasName(result.canvas_name) ?? known(input.canvas_id));
    return named('Capturing', 'Captured', 'capture', name, target ? 'layer' : 'canvas');
  },
  references: ({ result }) => {
    const names = recordsOf(result.references).map((item, at) => nameIn(item) ?? `Visual reference ${at + 1}`);
    // A single unnamed reference is a plain `visual reference` in the subject, while its picture
    // is still numbered as `Visual reference 1`.
    const only = nameIn(recordsOf(result.references)[0]) ?? 'visual reference';
    const subject =
      names.length === 1 ? only : names.length > 1 ? `${names.length} visual references` : 'visual references';
    return [words('Inspecting', 'Inspected', 'inspect'), subject, names];
  },
  sketches: ({ result }) => {
    const sketches = recordsOf(result.sketches);
    // Sketches without an image number have no picture to name, so they count towards the total
    // but stay out of `imageNames`, which must follow the order of the pictures.
    const drawn = sketches.filter(({ image }) => typeof image === 'number');
    const names = drawn.map((sketch) => nameIn(sketch) ?? `Sketch ${sketch.image}`);
    return [words('Exploring', 'Explored', 'preview'), sketchCount(names.length, sketches.length), names];
  },
  team: ({ input, result }) => {
    // Only the review returns image names, so the other team actions still go through the general
    // harvest.
    switch (input.action) {
      case 'review': {
        const names = recordsOf(result.references).map((item, at) => nameIn(item) ?? `Design ${at + 1}`);
        return [words('Reviewing', 'Reviewed', 'review'), 'team designs', names];
      }
      case 'submit':
        return [words('Submitting', 'Submitted', 'submit'), 'design for review'];
      case 'close':
        return [words('Closing', 'Closed', 'close'), 'shared canvas work'];
      default:
        return [words('Planning', 'Planned', 'plan'), 'shared canvas work'];
    }
  },
  preference: ({ input }) => [
    input.action === 'remove' ? words('Removing', 'Removed', 'remove') : words('Saving', 'Saved', 'save'),
    `${input.scope === 'project' ? 'project' : 'personal'} design preference`,
  ],
  suggest_improvements: () => [words('Suggesting', 'Suggested', 'suggest', 'improvements')],
  other: () => [words('Updating', 'Updated', 'update', 'canvas')],
};

function describeTree({ input, result, known }: Call): Description {
  const layers = nonBlankStrings(input.layer_ids);
  if (layers.length > 0) {
    const matches = recordsOf(result.matches).flatMap(
      (match) => nameIn(match) ?? nameIn(match.node) ?? nameIn(match.layer) ?? [],
    );
    // Matches without a usable name are dropped above, so they can't raise the number: two
    // requested ids with five named matches give 5, with one named match 2.
    const count = Math.max(layers.length, matches.length);
    const name = matches[0] ?? known(layers[0]);
    return named('Inspecting', 'Inspected', 'inspect', count > 1 ? `${count} layers` : name, 'layer');
  }
  if (optionalString(input.frame_id)) {
    const name = nameIn(result.frame) ?? known(input.frame_id);
    return named('Inspecting', 'Inspected', 'inspect', name, 'frame');
  }
  // With neither layers nor a frame asked for, the call is about the canvas, whose name stands at
  // the top of the result.
  return named('Inspecting', 'Inspected', 'inspect', nameIn(result) ?? known(input.canvas_id), 'canvas');
}

function sketchCount(drawn: number, all: number): string {
  // Covers a call that is still running as well as one that brought no pictures, where a count of
  // 0 would say little.
  if (drawn === 0) return 'compositions';
  if (drawn < all) return `${drawn} of ${all} sketches`;
  return counted(drawn, 'sketch', 'sketches');
}

function learnVariants(result: Record<string, unknown> | undefined, names: CanvasNames) {
  for (const { status, target_id: id, name: given } of recordsOf(result?.items)) {
    const name = cleanCanvasName(given);
    // Variants that aren't ready teach nothing, even if they carry a name already.
    if (status === 'ready' && typeof id === 'string' && name) names.set(id, name);
  }
}

interface CanvasStep {
  canvasAction?: CanvasAction;
  running: boolean;
  failed: boolean;
  stopped?: true;
}

/** What a group of canvas steps did, for its one-line summary. */
export function canvasGroupSummary(steps: readonly CanvasStep[]): string {
  const acts = (actions: readonly string[]) =>
    steps.filter(({ canvasAction }) => canvasAction && actions.includes(canvasAction));
  const running = (some: readonly CanvasStep[]) => some.some((step) => step.running);
  const done = (some: readonly CanvasStep[]) => some.some((step) => !step.running && !step.failed && !step.stopped);
  const stopped = (some: readonly CanvasStep[]) => some.some((step) => step.stopped);
  // One running step outweighs finished ones, one finished step outweighs stopped ones, and
  // failure is told only when none of these is left. A failed and a finished step together
  // therefore read as done.
  const phrase = (some: readonly CanvasStep[], doing: string, did: string, failed: string) =>
    running(some) ? doing : done(some) ? did : stopped(some) ? `stopped ${doing}` : failed;

  const writes = acts(CANVAS_WRITE_ACTIONS);
  // Changes to the canvas come before everything else in the group. When all of them failed, none
  // of these lines returns and the other steps may speak: a failed write beside a finished read
  // gives `inspected canvas`.
  if (running(writes)) return 'updating canvas';
  if (done(writes)) return 'updated canvas';
  if (stopped(writes)) return 'stopped updating canvas';

  const team = acts(['team']);
  if (team.length > 0) {
    return phrase(team, 'coordinating canvas work', 'coordinated canvas work', 'could not coordinate canvas work');
  }
  const preferences = acts(['preference']);
  if (preferences.length > 0) {
    return phrase(
      preferences,
      'updating design preferences',
      'updated design preferences',
      'could not update design preferences',
    );
  }
  const suggestions = acts(['suggest_improvements']);
  // Suggestions speak here only when the group holds nothing else; otherwise reads go first.
  if (suggestions.length === steps.length) {
    return phrase(suggestions, 'suggesting improvements', 'suggested improvements', 'could not suggest improvements');
  }
  const reads = acts(CANVAS_READ_ACTIONS);
  if (reads.length > 0) return phrase(reads, 'inspecting canvas', 'inspected canvas', 'could not inspect canvas');
  // A group of nothing but failed writes ends here: the list of suggestions is empty, so `phrase`
  // falls through to its last text, which is why that text speaks of updating.
  return phrase(suggestions, 'suggesting improvements', 'suggested improvements', 'could not update canvas');
}
