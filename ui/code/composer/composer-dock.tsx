import type { ModelChoice, ProjectState, RestoreDraft } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent, PermissionProfile } from '@varnok/desktop/shared/session-records';
import { DictationNotice } from '@varnok/shell/composer/dictation-notice';
import { useFileDrop } from '@varnok/shell/composer/file-drop';
import { writeBeside } from '@varnok/shell/composer/write-beside';
import { Icon } from '@varnok/shell/kit/icon';
import { useNewest } from '@varnok/shell/lib/newest';
import { isWindows } from '@varnok/shell/lib/platform';
import { useLeaving } from '@varnok/shell/lib/use-leaving';
import { useCallback, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { draftFacts, maySend, type SendSituation } from '../drafts/send-rule';
import { useDraft } from '../drafts/use-draft';
import type { ComposerValue } from '../message/composer-value';
import { messageBlocks, segmentMentions } from '../message/sent-blocks';
import { viewInbox } from '../records/messages';
import type { Turn } from '../turns/turn';
import { closeLastOpened, useClosingByEscape } from '../workspace/closing-keys';
import { AddToMessagePopover } from './attachments/add-popover';
import { DraftAttachments } from './attachments/draft-attachments';
import { BusyFolderCard } from './busy-folder-card';
import { CodeModelPicker } from './code-model-picker';
import { ComposerBar } from './composer-bar';
import { useComposerDictation } from './composer-dictation';
import { ComposerLine } from './composer-line';
import { useComputerState, useRecentApp } from './desktop-state';
import { useRoomAbove, watchKeyboard } from './dock-place';
import type { ComposerTrigger } from './editor/trigger';
import { useGoalDisplay } from './goal-display';
import { GoalPill } from './goal-pill';
import { MentionPopup, optionId } from './mention-popup';
import type { MentionOption, NamedCanvas } from './mention-rows';
import { MessageParts } from './message-parts';
import { type OpenCanvas, useCanvasOpening } from './open-canvas';
import { PendingQuestion } from './pending-question';
import { PermissionsMenu } from './permissions-menu';
import { useQuestionPlace } from './question-place';
import { useSessionRequests } from './session-requests';
import { type BusyFolder, type BusyFolderQuestion, createSubmit, type SendMessage } from './submit';
import { useDraftEvents } from './use-draft-events';
import { useKeysBack } from './use-keys-back';
import { useMentions } from './use-mentions';
import { useSlashCommands } from './use-slash-commands';
import '@varnok/shell/composer/composer.css';
import './composer-dock.css';

/** A draft on its way into the composer. */
export type PendingRestore = RestoreDraft & {
  /** Tells one restore from the next. */
  n: number;
  onRestore: () => void;
  /** Only while the composer still holds this. */
  instead?: RestoreDraft;
  /** It stands in front of what is there. */
  isAdded?: boolean;
};

export interface ComposerDockProps {
  /** Of the conversation, absolute. */
  folder: string;
  /** Whose canvases the conversation draws on. */
  canvasFolder: string;
  /** Absent for a new conversation. */
  session: string | undefined;
  /** Names the draft in storage; the dock is mounted anew when it changes. */
  draftDirectory: string;
  /** A new conversation without a project. */
  standaloneDraft: boolean;
  /** A session is being opened or created. */
  opening: boolean;
  project: ProjectState | undefined;
  live: CodeViewEvent | undefined;
  working: boolean;
  lastTurn: Turn | undefined;
  /** What an undo, a redo or a rewind in flight is called. */
  rewinding: string | undefined;
  choice: ModelChoice;
  setChoice: (choice: ModelChoice) => void;
  /** Of the side panel, when its active tab is a canvas. */
  activeCanvas: NamedCanvas | undefined;
  /** The canvas that is shown expanded. */
  canvasAtSend: string | undefined;
  /** Absolute paths of the open file tabs, the active one first. */
  openFiles: readonly string[];
  restore: PendingRestore | undefined;
  busyFolder: BusyFolderQuestion | undefined;
  setBusyFolder: (question: BusyFolderQuestion | undefined) => void;
  /** Takes the goal and the queue, above the composer. */
  taskSlot: HTMLElement | null | undefined;
  send: SendMessage;
  /** Runs an action and shows its failure as a notice. */
  run: (action: () => Promise<unknown>) => Promise<unknown>;
  notify: (text: string) => void;
  /** Reads the project state of a folder and session anew. */
  openProject: (folder: string, session: string | undefined) => Promise<unknown>;
  onSubmittedCommand: (session: string | undefined, choice: ModelChoice) => void;
  ask: (question?: string) => void;
  /** Opens the changes. */
  review: () => void;
  undo: () => void;
  redo: () => void;
  onCanvasRefs?: (canvases: { canvasId: string; layerIds: string[] }[]) => void;
  /** Absent when the draft has no project. */
  onOpenCanvas: OpenCanvas | undefined;
}

/** Where the user writes to the agent, and answers it. */
export function ComposerDock(props: ComposerDockProps) {
  const { folder, session, standaloneDraft, opening, project, live, working } = props;
  const { rewinding, choice, setChoice, busyFolder, setBusyFolder, notify } = props;
  const mode = live?.mode ?? project?.mode ?? 'build';
  const permissions = live?.permissions ?? project?.permissions;
  const permissionSync = live?.view.permissionSync || undefined;

  const place = JSON.stringify([folder, session, mode]);
  const [popover, setPopover] = useState<'permissions' | 'add'>();
  const composer = useRef<HTMLDivElement>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  const permissionsButton = useRef<HTMLButtonElement>(null);
  const chooser = useRef<HTMLInputElement>(null);

  const draft = useDraft(props.draftDirectory, notify);
  const { editor, facts, blocks, images, documents, shots, comments } = draft;
  const fileDrop = useFileDrop((event) => {
    const files = Array.from(event.dataTransfer.files);
    if (files.length === 0) return;
    event.preventDefault();
    void draft.add(files);
  });

  const computer = useComputerState();
  const recentApp = useRecentApp({ isMenuOpen: popover === 'add', closeMenu: () => setPopover(undefined), notify });
  const computerAvailable = isWindows() && mode === 'build' && !working && !live?.busy && !computer;
  const hasAttachments = shots.length + comments.length + images.length + documents.length > 0;
  const situation: SendSituation = {
    pending: draft.isSending,
    permissionSync: permissionSync !== undefined,
    rewinding: rewinding !== undefined,
    computerBusy: computer?.directory === folder && computer.session === session,
    computerAvailable,
    hasAttachments,
  };

  const { openCanvas, isOpeningCanvas } = useCanvasOpening({ open: props.onOpenCanvas, draft, notify });
  const canSetGoal = !!project?.goal && !working && !facts.hasGoal;
  const setGoal = canSetGoal ? () => editor()?.insertBlock({ kind: 'goal' }) : undefined;
  const commands = useSlashCommands({ ...props, setGoal });

  const goalSession = project?.goal ? live?.view.session?.id : undefined;
  const { readAgain: goalChanged, ...goal } = useGoalDisplay(folder, goalSession, working, props.lastTurn?.id ?? '');
  const requests = useSessionRequests({ ...props, mode, goalSession, goalChanged });
  const { stop, switchMode } = requests;

  const submitting = useNewest({
    choice,
    commands,
    takesGoals: project?.goal === true && !standaloneDraft,
    draft,
    maySend: (value: ComposerValue) => !isOpeningCanvas() && maySend(draftFacts(value), situation),
    send: props.send,
    notify,
    setBusyFolder: (card: BusyFolder | undefined) => setBusyFolder(card && { ...card, place }),
    goalSent: goalChanged,
  });
  const [{ submit, isInFlight }] = useState(() => createSubmit(submitting));
  const dictation = useComposerDictation(draft, submit);

  const choose = useCallback(
    (option: MentionOption, query: ComposerTrigger) => {
      if (option.kind === 'block') editor()?.insertBlock(option.block, query);
      else if (option.kind === 'command' && option.command.name === '/goal') {
        editor()?.insertBlock({ kind: 'goal' }, query);
      } else {
        editor()?.clearQuery(query);
        // The draft has to be without the query first, which the editor takes out behind this key.
        queueMicrotask(() => void (option.kind === 'command' ? option.command.run() : openCanvas('new')));
      }
    },
    [editor, openCanvas],
  );
  const mentions = useMentions({
    folder,
    canvasFolder: props.canvasFolder,
    hasProject: !standaloneDraft,
    hasCanvases: props.onOpenCanvas !== undefined,
    activeCanvas: props.activeCanvas,
    openFiles: props.openFiles,
    draft,
    blocks,
    commands,
    computer: computerAvailable,
    choose,
    submit: () => void submit(),
  });

  useDraftEvents({ ...props, draft, mode, isInFlight });
  useRoomAbove(composer);
  useLeaving(popover && POPOVER_AREAS[popover], () => setPopover(undefined));
  useClosingByEscape(popover !== undefined, () => setPopover(undefined));
  const showsBusyFolder = busyFolder?.place === place && !draft.isEmpty();
  useClosingByEscape(showsBusyFolder, () => setBusyFolder(undefined));
  // What was said is kept.
  useClosingByEscape(dictation.isRecording, () => void dictation.finish(false));

  const asked = useQuestionPlace({
    view: live?.view,
    folder,
    isLocked: opening || rewinding !== undefined,
    draft,
    isDictating: dictation.isActive,
  });
  // Over a canvas Escape leads back there, where the agent may be drawing.
  const mayStop = working && props.canvasAtSend === undefined;
  const closeOrStop = () => {
    if (!closeLastOpened()) stop();
  };
  const onKeyDown = (event: globalThis.KeyboardEvent) => {
    const isEnding = (event.key === 'Enter' && !event.shiftKey) || event.key === 'Escape';
    // A key that chose or closed something here, and is still held, neither sends nor stops.
    if (event.repeat && isEnding && !event.isComposing) return event.preventDefault();
    // An input method has keys of its own, Escape among them.
    if (mentions.takeKey(event) || event.isComposing) return;
    if (event.key === 'Enter' && !event.shiftKey) void submit();
    else if (event.key === 'Tab' && event.shiftKey) switchMode();
    else if (event.key === 'Escape' && mayStop) closeOrStop();
    else if (event.key !== 'Tab' || !asked.turnToQuestion()) return;
    event.preventDefault();
  };

  const changePermissions = async (profile: PermissionProfile) => {
    const mayTakeKeyboard = watchKeyboard();
    if (!(await requests.changePermissions(profile)) || profile.mode === 'custom') return;
    setPopover((open) => (open === 'permissions' ? undefined : open));
    if (mayTakeKeyboard()) editor()?.focus();
  };

  const write = () => editor()?.focus();
  const keys = useKeysBack(write);
  const closeAdd = () => {
    setPopover(undefined);
    addButton.current?.focus();
  };
  const hasImages = images.length + shots.length + comments.filter(({ image }) => image).length > 0;

  return (
    <div className="composer-dock" inert={opening} onMouseDown={writeBeside} onKeyDownCapture={asked.followTab}>
      {asked.question && (
        <PendingQuestion
          ref={asked.slot}
          question={asked.question}
          folder={folder}
          session={session}
          isBeside={asked.isBeside}
          decide={requests.decide}
          stop={mayStop ? closeOrStop : undefined}
        />
      )}
      {props.taskSlot &&
        createPortal(
          <GoalPill
            {...goal}
            changeGoal={requests.changeGoal}
            queue={viewInbox(live?.view).map(({ id, text, skills, files }) => ({
              id,
              text: <MessageParts parts={segmentMentions(text, messageBlocks(skills, files))} />,
            }))}
            remove={requests.cancelQueued}
            write={write}
          />,
          props.taskSlot,
        )}
      <div className="composer-area" hidden={asked.isInstead} {...keys}>
        {showsBusyFolder && (
          <BusyFolderCard
            busyFolder={busyFolder}
            canWait={!facts.hasComputer && !facts.hasGoal}
            submit={(how) => void submit(how)}
            cancel={() => setBusyFolder(undefined)}
          />
        )}
        <DictationNotice dictation={dictation} />
        <div
          className="composer"
          ref={composer}
          data-picker-anchor=""
          data-rewinding={rewinding ? '' : undefined}
          {...fileDrop}
        >
          {mentions.popup && <MentionPopup {...mentions.popup} active={mentions.active} choose={mentions.pick} />}
          {popover === 'permissions' && permissions && (
            <PermissionsMenu
              permissions={permissions}
              change={(profile) => void changePermissions(profile)}
              close={() => {
                setPopover(undefined);
                permissionsButton.current?.focus();
              }}
            />
          )}
          {popover === 'add' && (
            <AddToMessagePopover
              folder={folder}
              recent={recentApp.recent}
              attachRecent={(id) => void recentApp.attach(id)}
              pick={() => chooser.current?.click()}
              choose={(skill) => editor()?.insertBlock({ kind: 'skill', skill })}
              chooseApp={(app) => editor()?.insertBlock({ kind: 'app', app })}
              goal={standaloneDraft ? undefined : setGoal}
              computer={
                computerAvailable
                  ? () => (facts.hasComputer ? editor()?.focus() : editor()?.insertBlock({ kind: 'computer' }))
                  : undefined
              }
              canvas={props.onOpenCanvas && (() => void openCanvas('reuse'))}
              close={closeAdd}
            />
          )}
          <input
            ref={chooser}
            type="file"
            multiple
            hidden
            onChange={({ target }) => {
              void draft.add(Array.from(target.files ?? []));
              target.value = '';
            }}
          />
          <DraftAttachments draft={draft} />
          <ComposerLine
            ref={draft.attach}
            initial={draft.initial}
            placeholder={placeholder(working, (opening && session !== undefined) || props.lastTurn !== undefined)}
            images={images}
            attach={draft.add}
            dictation={dictation}
            working={working}
            rewinding={rewinding}
            hasContent={!draft.isEmpty()}
            maySend={maySend(facts, situation)}
            activeOption={mentions.active && optionId(mentions.active)}
            onChange={draft.change}
            onQuery={mentions.report}
            onKeyDown={onKeyDown}
            submit={() => {
              // The button goes out of use, and the user goes on writing. At once, as the draft changes now.
              composer.current?.querySelector<HTMLElement>('[contenteditable]')?.focus();
              void submit();
            }}
            stop={() => {
              editor()?.focus();
              stop();
            }}
            addButton={
              <button
                ref={addButton}
                type="button"
                className="icon-button"
                aria-label="Add to message"
                aria-haspopup="dialog"
                aria-expanded={popover === 'add'}
                data-tooltip="Add to message"
                disabled={rewinding !== undefined}
                onClick={() => setPopover(popover === 'add' ? undefined : 'add')}
              >
                <Icon name="plus" />
              </button>
            }
          />
        </div>
        <ComposerBar
          mode={mode}
          switchMode={switchMode}
          permissions={permissions}
          permissionSync={permissionSync}
          permissionsButton={permissionsButton}
          permissionsOpen={popover === 'permissions'}
          togglePermissions={() => setPopover(popover === 'permissions' ? undefined : 'permissions')}
        >
          <CodeModelPicker choice={choice} setChoice={setChoice} models={project?.models ?? []} hasImages={hasImages} />
        </ComposerBar>
      </div>
    </div>
  );
}

/** What belongs to an open pop-up: a press or the focus elsewhere closes it. */
const POPOVER_AREAS = {
  permissions: '.permissions, .composer-bar > [aria-haspopup]',
  add: '.add-popover, [aria-label="Add to message"]',
};

function placeholder(working: boolean, hasThread: boolean): string {
  if (working) return 'Add to the queue…';
  return `${hasThread ? 'Ask a follow-up' : 'Describe a task'}, @ for files, / for commands`;
}
