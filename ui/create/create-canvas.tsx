import type { FileReference } from '@varnok/desktop/shared/service-records';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';
import { useNewest } from '@varnok/shell/lib/newest';
import { ChatSidebar } from '@varnok/shell/sidebar/chat-sidebar';
import { useTheme } from '@varnok/shell/theme';
import {
  type ChangeEvent,
  lazy,
  Suspense,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { attachImages, pictureTypes } from './actions/attach-images';
import { chooseVersion } from './actions/choose-version';
import { isLocked } from './actions/node-actions';
import { CreateTop } from './create-top';
import { flushInstructionDrafts } from './session/flush-texts';
import { LeaveDialog } from './session/leave-dialog';
import { followFields } from './session/left-field';
import { switchSession } from './session/temporary-canvas';
import { pingActivity } from './session/temporary-entry';
import { Stage } from './stage/stage';
import { enterStudio, isLeft, leaveStudio } from './start-studio';
import { type Studio, StudioContext, useStudio, useStudioState } from './studio';
import './create-canvas.css';

interface CreateCanvasProps {
  /** Bubbles are made of glass. */
  wendle?: boolean;
  userId: string;
  name: string;
  image: string | null;
}

/** Varnok Create: pictures and clips that grow out of each other on one canvas. */
export function CreateCanvas(props: CreateCanvasProps) {
  const [{ visit, session }, setVisit] = useState<{ visit: number; session?: string | null }>({ visit: 0 });
  const open = (next: string | null) => setVisit((last) => ({ visit: last.visit + 1, session: next }));
  return <Visit key={visit} {...props} session={session} open={open} />;
}

interface VisitProps extends CreateCanvasProps {
  session: string | null | undefined;
  /** Opens another session, or a new one, while something is made in this one. */
  open: (session: string | null) => void;
}

function Visit({ wendle = false, userId, name, image, session, open }: VisitProps) {
  const [studio, setStudio] = useState<Studio>();
  useLayoutEffect(() => {
    const started = enterStudio(userId, session);
    setStudio(started.studio);
    return () => leaveStudio(started);
  }, [userId, session]);
  return (
    studio && (
      <StudioContext value={studio}>
        <CreateLayout hasGlass={wendle} name={name} image={image} open={open} />
      </StudioContext>
    )
  );
}

interface LayoutProps extends Pick<VisitProps, 'name' | 'image' | 'open'> {
  hasGlass: boolean;
}

function CreateLayout({ hasGlass, name, image, open }: LayoutProps) {
  const studio = useStudio();
  const [theme] = useTheme();
  const prefersLight = useSyncExternalStore(listenToScheme, () => lightScheme().matches);
  const isCovered = useStudioState(({ previewed }) => previewed !== undefined);
  const ping = () => pingActivity(studio);
  const workspace = useRef<HTMLElement>(null);
  useLayoutEffect(() => (workspace.current ? followFields(workspace.current) : undefined), []);
  return (
    <div className="create-studio varnok-theme" data-theme={theme} data-glass={hasGlass ? 'wendle' : undefined}>
      <FileInput />
      <History name={name} image={image} open={open} inert={isCovered} />
      <main
        ref={workspace}
        className="create-workspace"
        inert={isCovered}
        onPointerDownCapture={ping}
        onKeyDownCapture={ping}
        onWheelCapture={ping}
      >
        <CreateTop />
        <Stage light={theme === 'light' || (theme === 'system' && prefersLight)} hasGlass={hasGlass} />
      </main>
      <LeaveDialog />
      <Preview />
    </div>
  );
}

const lightScheme = () => matchMedia('(prefers-color-scheme: light)');
function listenToScheme(changed: () => void) {
  const query = lightScheme();
  query.addEventListener('change', changed);
  return () => query.removeEventListener('change', changed);
}

function FileInput() {
  const studio = useStudio();
  const choose = (event: ChangeEvent<HTMLInputElement>) => {
    const files = [...(event.target.files ?? [])];
    // The same files can be chosen again.
    event.target.value = '';
    void attachImages(studio, files);
  };
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const cancel = () => studio.store.setState({ attachTo: undefined });
    const element = input.current;
    element?.addEventListener('cancel', cancel);
    return () => element?.removeEventListener('cancel', cancel);
  }, [studio]);
  return (
    <input
      ref={input}
      className="create-files"
      type="file"
      aria-label="Attach images"
      accept={pictureTypes.join()}
      multiple
      hidden
      onChange={choose}
    />
  );
}

interface HistoryProps extends Pick<VisitProps, 'name' | 'image' | 'open'> {
  inert: boolean;
}

function History({ name, image, open, inert }: HistoryProps) {
  const studio = useStudio();
  const layout = useApplicationLayout();
  const list = useStudioState((state) => state.list);
  const id = useStudioState(({ session }) => session?.id ?? null);
  const usage = useStudioState((state) => state.usage);
  const isBusy = useStudioState(
    // A temporary canvas would be gone, and what is made in it.
    ({ isLoading, isRunning, attaching, session }) =>
      isLoading || Boolean(attaching) || (isRunning && session?.temporary === true),
  );
  /** What can't be stored now is kept, and stored when the session is opened again. */
  const leave = async (go: () => void) => {
    await flushInstructionDrafts(studio);
    go();
  };
  return (
    <ChatSidebar
      product="Create"
      name={name}
      image={image}
      list={list}
      id={id}
      busy={isBusy}
      usage={usage}
      inert={inert}
      open={(entry) => {
        if (studio.work.sequence || isLeft(entry)) void leave(() => entry === id || open(entry));
        else void switchSession(studio, entry ?? undefined);
      }}
      settings={() => void leave(() => layout.navigate('/settings/general'))}
      switchProduct={(route) => void leave(() => layout.switchProduct(route))}
    />
  );
}

const FileViewer = lazy(async () => ({ default: (await import('@varnok/shell/viewers/file-viewer')).FileViewer }));

/** A result, as it was made, over everything. */
function Preview() {
  const studio = useStudio();
  const reference = useStudioState(({ previewed }) => previewed?.reference);
  const isResting = useStudioState((state) => state.previewed !== undefined && isLocked(state, state.previewed.node));
  const session = useStudioState((state) => state.session?.id);
  const isOpen = reference !== undefined;
  const opener = useOpener(isOpen);
  const versions = useRef<readonly FileReference[]>([]);
  if (!reference || !session) return null;
  return (
    <Suspense>
      <FileViewer
        conversation={session}
        reference={reference}
        docked={false}
        canDock={false}
        onDock={() => {}}
        locked={isResting}
        onMetadata={({ history = [] }) => (versions.current = history.map((version) => version.reference))}
        onSelect={(version) => void chooseVersion(studio, version, versions.current)}
        onClose={() => {
          studio.store.setState({ previewed: undefined });
          requestAnimationFrame(() => opener()?.focus({ preventScroll: true }));
        }}
      />
    </Suspense>
  );
}

/** What had the focus before something opened. */
function useOpener(isOpen: boolean): () => HTMLElement | undefined {
  const [opener, setOpener] = useState<HTMLElement>();
  const newest = useNewest(opener);
  useLayoutEffect(() => {
    const { activeElement } = document;
    if (isOpen) setOpener(activeElement instanceof HTMLElement ? activeElement : undefined);
  }, [isOpen]);
  return newest;
}
