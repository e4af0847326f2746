import { parseCanvasUri } from '../document/canvas-uri';
import { type Fields, isRecord } from '../document/fields';
import { findItemInDoc, isFrameLocation } from '../document/find-layer';
import type { CanvasDocument } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import { invalidInput } from './checked-arguments';
import { fingerprint } from './variant-targets';
import { resolveCaptureTarget } from './visual-references';

type TeamMode = 'coordinated' | 'explore';

/** What a coordinating session planned on one canvas. Kept in memory, as long as the canvas is open. */
interface TeamPlan {
  readonly owner: string;
  /** Rises with everything that a review in progress may have missed. */
  generation: number;
  /** What was planned, as one text: the same plan sent again is no other plan. */
  readonly key: string;
  readonly mode: TeamMode;
  readonly brief: string;
  readonly direction?: string;
  readonly components: readonly string[];
  readonly references: readonly string[];
  readonly assignments: readonly TeamAssignment[];
}

interface TeamAssignment {
  readonly id: string;
  readonly task: string;
  /** Empty for new work. */
  readonly targets: readonly string[];
  /** What the joined session wrote since it joined. */
  readonly work: Set<string>;
  agent?: string;
  delivery?: Delivery;
}

interface Delivery {
  readonly ids: readonly string[];
  readonly signatures: readonly string[];
  readonly note?: string;
}

export type AssignmentStatus = 'pending' | 'assigned' | 'submitted' | 'changed' | 'missing';

export interface AssignmentRow {
  readonly assignment_id: string;
  readonly task: string;
  readonly target_ids: readonly string[];
  readonly status: AssignmentStatus;
  readonly result_ids?: readonly string[];
  readonly note?: string;
}

export interface TeamSummary {
  readonly canvas_id: string;
  readonly revision: number;
  readonly mode: TeamMode;
  readonly brief: string;
  readonly direction?: string;
  readonly component_ids: readonly string[];
  readonly references: readonly string[];
  readonly assignments: readonly AssignmentRow[];
  readonly guidance: string;
}

/** What a joined session is told. */
export interface AssignmentContext {
  readonly assignment_id: string;
  readonly mode: TeamMode;
  readonly task: string;
  readonly brief: string;
  readonly direction?: string;
  readonly target_ids: readonly string[];
  readonly component_ids: readonly string[];
  readonly references: readonly string[];
  readonly work_ids: readonly string[];
  readonly result_ids: readonly string[];
  readonly guidance: string;
}

export type TeamContext = { readonly coordinator: TeamSummary } | AssignmentContext;

const COORDINATOR_GUIDANCE =
  'Delegate each task via subagent with agent=canvas when available. Give each child only canvas_id, its assignment_id and relevant user constraints. Have it call canvas_context with both IDs first, then canvas_team submit. Review the combined images before closing.';
const MODE_GUIDANCE: Readonly<Record<TeamMode, string>> = {
  explore:
    'Develop your own visual idea. Preserve shared facts and explicit constraints. Compare alternatives only at handoff.',
  coordinated:
    'Use the shared visual direction and inspect relevant component IDs with canvas_get_tree. Keep a coherent visual language while adapting the composition to this task.',
};
const ASSIGNMENT_GUIDANCE =
  'Use canvas_references with relevant source URIs for visual evidence only. Edit your assigned pieces or create new ones if unassigned. Inspect the result, then canvas_team submit with your assignment_id and result_ids.';

/** Several sessions that design on one canvas: who does what, and what they handed in. Starts nobody, draws nothing. */
export class CanvasTeams {
  /** By canvas, then by coordinator. */
  readonly #plans = new WeakMap<CanvasSessionEngine, Map<string, TeamPlan>>();

  plan(engine: CanvasSessionEngine, owner: string, args: Fields): TeamSummary {
    const doc = engine.snapshot();
    const plan = readPlan(doc, owner, args);
    const plans = this.#plans.get(engine) ?? new Map<string, TeamPlan>();
    const current = plans.get(owner);
    if (current?.key === plan.key) return summaryOf(doc, current);
    if (current) throw invalidInput('Review or close the current plan before replacing it.');
    plans.set(owner, plan);
    this.#plans.set(engine, plans);
    return summaryOf(doc, plan);
  }

  /** What a session has to do with this canvas; with the id of an assignment it joins that one. */
  context(
    engine: CanvasSessionEngine,
    doc: CanvasDocument,
    agent?: string,
    assignmentId?: unknown,
  ): TeamContext | undefined {
    if (assignmentId !== undefined && (!agent || typeof assignmentId !== 'string' || assignmentId === '')) {
      throw invalidInput('Assignment needs a session and assignment_id.');
    }
    if (!agent) return undefined;
    const own = this.#plans.get(engine)?.get(agent);
    if (assignmentId === undefined && own) return { coordinator: summaryOf(doc, own) };
    const all = this.#assignments(engine);
    const found = all.find(({ assignment }) =>
      assignmentId === undefined ? assignment.agent === agent : assignment.id === assignmentId,
    );
    if (!found) {
      if (assignmentId === undefined) return undefined;
      throw invalidInput('Unknown or closed assignment for this canvas.');
    }
    const { plan, assignment } = found;
    if (plan.owner === agent || (assignment.agent ?? agent) !== agent) {
      throw invalidInput('Assignment belongs to another session.');
    }
    if (all.some((other) => other.assignment !== assignment && other.assignment.agent === agent)) {
      throw invalidInput('This session already has another assignment.');
    }
    if (!assignment.agent) {
      assignment.agent = agent;
      plan.generation += 1;
    }
    return contextOf(plan, assignment);
  }

  submit(
    engine: CanvasSessionEngine,
    agent: string,
    args: Fields,
  ): { canvas_id: string; revision: number; status: 'submitted'; result_ids: readonly string[] } {
    const doc = engine.snapshot();
    const found = this.#assignments(engine).find(
      ({ assignment }) => assignment.id === args.assignment_id && assignment.agent === agent,
    );
    if (!found) throw invalidInput('Join this assignment with canvas_context first.');
    const { plan, assignment } = found;
    const ids = readTexts(args, 'result_ids');
    if (ids.length === 0) throw invalidInput('Provide editable result_ids.');
    if (ids.some((id) => !assignment.targets.includes(id) && !assignment.work.has(id))) {
      throw invalidInput('Submit an assigned target or a piece you edited.');
    }
    const others = plan.assignments.filter((other) => other !== assignment);
    if (others.some(({ delivery }) => delivery?.ids.some((id) => ids.includes(id)))) {
      throw invalidInput('Another assignment already submitted this target.');
    }
    const note = args.note === undefined ? undefined : readText(args, 'note', 'Provide note.');
    const signatures = ids.map((id) => {
      // Fails for a piece that was deleted meanwhile: it could never be reviewed.
      resolveCaptureTarget(doc, id);
      return signatureOf(doc, id) ?? '';
    });
    assignment.delivery = { ids, signatures, ...(note !== undefined && { note }) };
    plan.generation += 1;
    return { canvas_id: doc.id, revision: doc.revision, status: 'submitted', result_ids: ids };
  }

  /** The plan as it is now; `stale` tells later whether anything happened since. */
  review(engine: CanvasSessionEngine, agent: string): { plan: TeamSummary; stale: () => boolean } {
    const plan = this.#ownPlan(engine, agent);
    const doc = engine.snapshot();
    const { generation } = plan;
    const stale = () =>
      engine.revision !== doc.revision ||
      this.#plans.get(engine)?.get(agent) !== plan ||
      plan.generation !== generation;
    return { plan: summaryOf(doc, plan), stale };
  }

  close(engine: CanvasSessionEngine, agent: string): { closed: true } {
    this.#ownPlan(engine, agent);
    this.#plans.get(engine)?.delete(agent);
    return { closed: true };
  }

  /** Notes what a session wrote, so that it may hand it in. */
  record(engine: CanvasSessionEngine, agent: string, ids: readonly string[]): void {
    for (const plan of this.#plans.get(engine)?.values() ?? []) {
      const assignment = plan.assignments.find((candidate) => candidate.agent === agent);
      for (const id of ids) if (id !== 'tokens') assignment?.work.add(id);
    }
  }

  #ownPlan(engine: CanvasSessionEngine, agent: string): TeamPlan {
    const plan = this.#plans.get(engine)?.get(agent);
    if (!plan) throw invalidInput('No active plan for this coordinator.');
    return plan;
  }

  #assignments(engine: CanvasSessionEngine): { plan: TeamPlan; assignment: TeamAssignment }[] {
    const plans = [...(this.#plans.get(engine)?.values() ?? [])];
    return plans.flatMap((plan) => plan.assignments.map((assignment) => ({ plan, assignment })));
  }
}

function readPlan(doc: CanvasDocument, owner: string, args: Fields): TeamPlan {
  const { mode } = args;
  if (mode !== 'coordinated' && mode !== 'explore') throw invalidInput('Choose coordinated or explore.');
  const brief = readText(args, 'brief', 'Provide the shared brief.');
  const direction = args.direction === undefined ? undefined : readText(args, 'direction', 'Provide direction.');
  const components = readTexts(args, 'component_ids');
  const references = readTexts(args, 'references');
  for (const id of components) resolveCaptureTarget(doc, id);
  if (!references.every(parseCanvasUri)) throw invalidInput('Use exact varnok://canvas references.');
  if (!Array.isArray(args.assignments) || args.assignments.length === 0) throw invalidInput('Provide assignments.');
  const taken = new Set<string>();
  const assignments = args.assignments.map((given: unknown): TeamAssignment => {
    if (!isRecord(given)) throw invalidInput('Invalid assignment.');
    const targets = readTexts(given, 'target_ids');
    for (const id of targets) {
      resolveCaptureTarget(doc, id);
      if (taken.has(id)) throw invalidInput('Assign different targets or choose distinct child layers.');
      taken.add(id);
    }
    const task = readText(given, 'task', 'Provide assignment task.');
    return { id: crypto.randomUUID(), task, targets, work: new Set() };
  });
  const tasks = assignments.map(({ task, targets }) => [task, targets]);
  const key = JSON.stringify([mode, brief, direction, components, references, tasks]);
  return { owner, generation: 0, key, mode, brief, direction, components, references, assignments };
}

function readText(args: Fields, key: string, message: string): string {
  const value = args[key];
  if (typeof value !== 'string' || value.trim() === '') throw invalidInput(message);
  return value.trim();
}

function readTexts(args: Fields, key: string): string[] {
  const values = args[key] === undefined ? [] : args[key];
  if (!Array.isArray(values)) throw invalidInput(`Expected an array for ${key}.`);
  return [...new Set(values.map((value: unknown) => readText({ value }, 'value', `Provide ${key}.`)))];
}

function summaryOf(doc: CanvasDocument, plan: TeamPlan): TeamSummary {
  return {
    canvas_id: doc.id,
    revision: doc.revision,
    mode: plan.mode,
    brief: plan.brief,
    direction: plan.direction,
    component_ids: plan.components,
    references: plan.references,
    assignments: plan.assignments.map((assignment) => ({
      assignment_id: assignment.id,
      task: assignment.task,
      target_ids: assignment.targets,
      status: statusOf(doc, assignment),
      ...(assignment.delivery && { result_ids: assignment.delivery.ids, note: assignment.delivery.note }),
    })),
    guidance: COORDINATOR_GUIDANCE,
  };
}

function contextOf(plan: TeamPlan, assignment: TeamAssignment): AssignmentContext {
  return {
    assignment_id: assignment.id,
    mode: plan.mode,
    task: assignment.task,
    brief: plan.brief,
    direction: plan.direction,
    target_ids: assignment.targets,
    component_ids: plan.components,
    references: plan.references,
    work_ids: [...assignment.work],
    result_ids: assignment.delivery?.ids ?? [],
    guidance: `${MODE_GUIDANCE[plan.mode]} ${ASSIGNMENT_GUIDANCE}`,
  };
}

/** Read from the document each time: whoever changes a piece afterwards need not tell anybody. */
function statusOf(doc: CanvasDocument, { agent, delivery }: TeamAssignment): AssignmentStatus {
  if (!delivery) return agent ? 'assigned' : 'pending';
  for (const [at, id] of delivery.ids.entries()) {
    const signature = signatureOf(doc, id);
    if (signature !== delivery.signatures[at]) return signature === undefined ? 'missing' : 'changed';
  }
  return 'submitted';
}

/** Changes with the piece and with the tokens that it may use; nothing for a piece that is gone. */
function signatureOf(doc: CanvasDocument, id: string): string | undefined {
  const item = findItemInDoc(doc, id);
  if (!item) return undefined;
  return `${fingerprint(doc.tokens)} ${fingerprint(isFrameLocation(item) ? item.frame : item.layer)}`;
}
