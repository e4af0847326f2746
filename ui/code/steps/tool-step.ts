/*
 * Turns one recorded tool call into a step that can be shown: verb, subject, detail, pictures and
 * outcome. `toolPartToStep` first settles whether the call runs, is done or failed, then looks for
 * words among connected apps, computer actions, canvas and plain tools. Subject, detail and images
 * are read from the same input, output and merged metadata. The parts of the state can have any
 * form, so each is checked before use and a wrong form counts as empty. Only `names` is carried
 * from call to call, and the caller owns it.
 */
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { type AppFailureCode, appFailureCode, describeAppTool } from '../apps/app-tool-calls';
import { type LinkedAppItem, linkedAppItems } from '../apps/linked-items';
import { readDiffList } from '../records/code-queries';
import { type CodePart, type PartState } from '../records/messages';
import { outcomeWord } from '../records/subagents';
import type { CanvasNames } from './canvas-names';
import { describeCanvasTool } from './canvas-step';
import { folderRelative, type StepShape, stepShape } from './step-shape';
import { cleanBeginning, singleSpaced, stripTerminalCodes } from './step-texts';
import {
  BROWSER_CALL_VERBS,
  type CanvasAction,
  COMPUTER_VERBS,
  canvasToolAction,
  type StepState,
  toolVerbs,
} from './tool-vocabulary';

/** One call of a tool, in plain words. */
export interface ToolStep extends StepShape {
  /** Key of the tool part: message id, colon, part id. */
  id: string;
  /** "computer" and "canvas" stand for all their actions. */
  tool: string;
  /**
   * Keeps the single action, since `tool` says only `canvas`. It is `other` for a canvas tool with
   * an unknown action.
   */
  canvasAction?: CanvasAction;
  /** A connected app. */
  app?: string;
  appName?: string;
  /**
   * Set only on a failed app call; `other` when no code can be read from the error or the output.
   */
  appError?: AppFailureCode | 'other';
  /** Pages and issues that the step found. */
  sources?: LinkedAppItem[];
  verb: string;
  /**
   * Empty for app calls and where the input offers no usable text.
   */
  subject: string;
  detail: string;
  /** Session of the subagent that the step started. */
  child?: string;
  /**
   * Tells of the subagent, not of the call: a completed call can carry `Stopped` here.
   */
  childOutcome?: string;
  /**
   * Undefined instead of an empty list when there is nothing to show.
   */
  images?: StepImage[];
  /**
   * At most one of `failed`, `stopped` and `running` holds for a step.
   */
  failed: boolean;
  /** It ended with its turn, before it was done. */
  stopped?: true;
  /**
   * Also true for a part without state or with a status that `readPhase` doesn't know.
   */
  running: boolean;
  /** It begins only when the user has allowed something. */
  waits?: true;
  /** Its input is still arriving. */
  streaming?: true;
}

export interface StepImage {
  mime: string;
  /** Base64. */
  data: string;
  name?: string;
}

/**
 * Counts characters. It limits the command and the output one by one, then the joined text again.
 */
const MAX_DETAIL = 12_000;
/**
 * Length of the whole URI with its prefix, compared before the pattern runs, so an oversized
 * picture is dropped without being scanned.
 */
const MAX_IMAGE_URI = 7_000_100;

export interface StepContext {
  /** Project folder of the session. */
  folder: string;
  /** What the host tells of the part while it runs. */
  progress?: unknown;
  /** The app that the user's message names. */
  app?: { id: string; name: string };
  /** Learns from canvas calls. */
  names: CanvasNames;
  /** It can't begin without an answer of the user. */
  waits?: boolean;
}

/**
 * The steps at the top depend on each other: the phase decides whether progress is merged, the
 * merged metadata decides whether the call was stopped, and only then is it known whether it
 * failed.
 */
export function toolPartToStep(part: CodePart, key: string, context: StepContext): ToolStep {
  const { folder, progress, app, names } = context;
  const { name, state = {} } = part;
  const input = isPlainObject(state.input) ? state.input : {};
  const output = outputText(state.content);
  const canvasAction = canvasToolAction(name);
  // Only a canvas call is searched for an error object at the start of its output, which turns
  // `completed` into a failure. A file that happens to begin with the same text still counts as
  // read.
  const phase = readPhase(state, canvasAction !== undefined && /^\s*\{\s*"error"\s*:/.test(output));
  const running = phase === 0;
  const waits = running && context.waits;
  // Progress is spread last and wins over stored metadata of the same name, but only during the
  // run; afterwards a leftover can't change the final result.
  const metadata = {
    ...(isPlainObject(state.metadata) ? state.metadata : {}),
    ...(running && isPlainObject(progress) ? progress : {}),
  };
  // The phase is asked first because a subagent call may complete with the status `cancelled`.
  // That tells of the subagent and must not mark the call itself as stopped.
  const stopped = phase === 2 && outcomeWord(metadata.status) === 'Stopped';
  const failed = phase === 2 && !stopped;
  // What was stopped reads as it did while it ran.
  const shownAs = stopped ? 0 : phase;

  const call = describeAppTool(name, app, input);
  // `varnok-computer-0a1b2c3d_click` gives `click`; any other form of name leaves `computer`
  // undefined.
  const [, computer] = /^varnok[-_]computer[-_][0-9a-f]{8}_(\w+)$/.exec(name ?? '') ?? [];
  const canvas = canvasAction && describeCanvasTool(canvasAction, shownAs, input, output, names);
  // `toolVerbs` has an answer for every name, so there are always words. A computer action missing
  // from its table ends there too and shows its full tool name.
  const words = call?.labels ?? COMPUTER_VERBS.get(computer ?? '') ?? toolVerbs(name);
  const browserCall = running && name === 'execute' ? runningBrowserCall(metadata.toolCalls) : undefined;
  // Told before the user is asked, too.
  const diffs = phase === 2 ? [] : readDiffFiles(metadata);
  // App, computer and canvas calls have words of their own and get no members from `stepShape`.
  const plain = !call && !computer && !canvas;

  const tool = computer ? 'computer' : canvas ? 'canvas' : (name ?? '');
  const subject = canvas ? canvas.subject : call ? '' : subjectOf(tool, input, metadata, folder, diffs);
  // A stopped call shows no error text, because its message only says that it was stopped.
  const errorText =
    !stopped && isPlainObject(state.error) && typeof state.error.message === 'string'
      ? stripTerminalCodes(state.error.message)
      : '';

  return {
    ...(plain ? stepShape({ tool, input, metadata, output, diffs, folder, done: phase === 1, failed }) : {}),
    ...(name === 'subagent' ? subagentOf(input, metadata, failed) : {}),
    id: key,
    tool,
    canvasAction,
    app: call?.app,
    appName: call?.nameOfApp,
    appError: call && failed ? (appFailureCode(errorText || output) ?? 'other') : undefined,
    sources: call && phase === 1 ? linkedAppItems(call.app, output) : undefined,
    verb: waits ? 'Waiting for approval' : (canvas?.verb ?? browserCall ?? words[shownAs]),
    subject,
    detail: detailText(optionalString(input.command), errorText, output),
    images: imagesOf(
      state.content,
      canvas?.imageNames,
      canvasAction === 'capture' ? subject || 'Canvas capture' : undefined,
    ),
    failed,
    stopped: stopped || undefined,
    running,
    waits: waits || undefined,
    streaming: state.status === 'streaming' ? true : undefined,
  };
}

/**
 * Anything but `completed`, `error` or `failed` counts as running, so `streaming` and a missing
 * status do too.
 */
function readPhase({ status }: PartState, reportsError: boolean): StepState {
  if (status === 'completed') return reportsError ? 2 : 1;
  return status === 'error' || status === 'failed' ? 2 : 0;
}

/**
 * Text items are joined line by line; items of other types leave no empty line behind.
 */
function outputText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .flatMap((item) => (isPlainObject(item) && item.type === 'text' ? (optionalString(item.text) ?? []) : []))
    .join('\n');
}

/** Changed files in the metadata of a call. */
function readDiffFiles(metadata: Record<string, unknown>): DiffFile[] {
  return readDiffList(metadata.files);
}

/**
 * Takes the last call still marked as running. For a tool without an entry it gives nothing, and
 * the step falls back to `Running code`.
 */
function runningBrowserCall(calls: unknown): string | undefined {
  const last = Array.isArray(calls)
    ? calls.findLast((call) => isPlainObject(call) && call.status === 'running')
    : undefined;
  return isPlainObject(last) ? BROWSER_CALL_VERBS.get(optionalString(last.tool) ?? '') : undefined;
}

/**
 * The order is the precedence: a command with a description is shown by its description.
 */
const SUBJECTS = ['description', 'command', 'path', 'filePath', 'pattern', 'url', 'query', 'id'];

/**
 * Changed files come before any input: one gives its own name, three give `3 files`. Otherwise the
 * first text that isn't blank is used, with the project folder taken off.
 */
function subjectOf(
  tool: string,
  input: Record<string, unknown>,
  metadata: Record<string, unknown>,
  folder: string,
  diffs: readonly DiffFile[],
): string {
  const [only, ...more] = diffs;
  if (only) return more.length === 0 ? only.file : `${diffs.length} files`;
  // A skill is named by its metadata first, then by its input like other tools.
  const candidates = [tool === 'skill' ? metadata.name : undefined, ...SUBJECTS.map((member) => input[member])];
  const source = candidates.find((value) => typeof value === 'string' && value.trim() !== '');
  if (typeof source !== 'string') return '';
  return folderRelative(singleSpaced(stripTerminalCodes(source)), folder);
}

/**
 * `||` instead of `??` lets an empty session id in the metadata fall through to the one in the
 * input, and an empty one there become undefined.
 */
function subagentOf(
  input: Record<string, unknown>,
  metadata: Record<string, unknown>,
  failed: boolean,
): Pick<ToolStep, 'child' | 'childOutcome'> {
  return {
    child: optionalString(metadata.sessionID) || optionalString(input.sessionID) || undefined,
    childOutcome: outcomeWord(metadata.status) ?? (failed ? 'Failed' : undefined),
  };
}

/**
 * Since the command comes first and the sum is cut at the end, a very long command leaves little
 * or no room for the error and the output.
 */
function detailText(command: string | undefined, error: string, output: string): string {
  const parts = [command && cleanBeginning(command, MAX_DETAIL), error, cleanBeginning(output, MAX_DETAIL)];
  return parts.filter(Boolean).join('\n\n').slice(0, MAX_DETAIL);
}

const IMAGE_URI = /^data:(image\/(?:png|jpeg|webp|gif));base64,([A-Za-z0-9+/]+={0,2})$/;

/** `names` belong to the files in their order, also to those that can't be shown. */
function imagesOf(content: unknown, names: readonly string[] = [], otherwise?: string): StepImage[] | undefined {
  if (!Array.isArray(content)) return undefined;
  const files = content.filter(
    (item): item is Record<string, unknown> =>
      isPlainObject(item) && item.type === 'file' && typeof item.uri === 'string',
  );
  // Unusable pictures are dropped in here and not in the filter above, so `at` still counts them.
  // If the first of two files is broken, the second still gets `names[1]`.
  const images = files.flatMap(({ uri, name }, at): StepImage[] => {
    if (typeof uri !== 'string' || uri.length > MAX_IMAGE_URI) return [];
    const [, mime, data] = IMAGE_URI.exec(uri) ?? [];
    // The pattern accepts any number of letters, so the length is checked apart: whole Base64
    // comes in groups of four.
    if (!mime || !data || data.length % 4 !== 0) return [];
    return [{ mime, data, name: optionalString(name) ?? names[at] ?? otherwise }];
  });
  return images.length > 0 ? images : undefined;
}
