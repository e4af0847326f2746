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
import { useStore } from 'zustand';
import { attachImages, pictureTypes } from './actions/attach-images';
import { chooseVersion } from './actions/choose-version';
import { isLocked } from './actions/node-actions';
import { CreateTop } from './create-top';
import { flushInstructionDrafts } from './session/flush-texts';
import { LeaveDialog } from './session/leave-dialog';
import { followFields } from './session/left-field';
import { loadSession, newSession } from './session/open-session';
import { switchSession } from './session/temporary-canvas';
import { pingActivity } from './session/temporary-entry';
import { Stage } from './stage/stage';
import { takeKeys } from './stage/stage-keys';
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
export function CreateCanvas({ wendle = false, userId, name, image }: CreateCanvasProps) {
  /** What to enter: a session, with null a new one, else where the user was. Each time it is set counts. */
  const [wanted, setWanted] = useState<{ session?: string | null }>({});
  const [entered, setEntered] = useState<{ studio: Studio; visit: number }>();
  useLayoutEffect(() => {
    const started = enterStudio(userId, wanted.session);
    setEntered((last) => ({ studio: started.studio, visit: (last?.visit ?? 0) + 1 }));
    return () => leaveStudio(started);
  }, [userId, wanted]);
  if (!entered) return null;
  const { studio, visit } = entered;
  const open = async (session: string | undefined) => {
    if (studio.work.sequence || isLeft(session)) {
      // What can't be stored now is kept, and stored when the session is opened again.
      await flushInstructionDrafts(studio);
      setWanted({ session: session ?? null });
    } else if (session === undefined) {
      await newSession(studio);
    } else {
      await loadSession(studio, session);
    }
  };
  return (
    <StudioContext value={studio}>
      <CreateLayout visit={visit} hasGlass={wendle} name={name} image={image} open={open} />
    </StudioContext>
  );
}

interface LayoutProps extends Pick<CreateCanvasProps, 'name' | 'image'> {
  /** Another studio has a workspace of its own; the sidebar stays as it is. */
  visit: number;
  hasGlass: boolean;
  /** Opens another session, or without an id a new one, also while something is made in this one. */
  open: (session: string | undefined) => Promise<void>;
}

function CreateLayout({ visit, hasGlass, name, image, open }: LayoutProps) {
  const studio = useStudio();
  const [theme] = useTheme();
  const prefersLight = useSyncExternalStore(listenToScheme, () => lightScheme().matches);
  const isCovered = useStudioState(({ previewed }) => previewed !== undefined);
  const ping = () => pingActivity(studio);
  return (
    <div className="create-studio varnok-theme" data-theme={theme} data-glass={hasGlass ? 'wendle' : undefined}>
      <FileInput />
      <History name={name} image={image} open={open} inert={isCovered} />
      <main
        key={visit}
        ref={followFields}
        className="create-workspace"
        inert={isCovered}
        onPointerDownCapture={ping}
        onKeyDownCapture={ping}
        onWheelCapture={ping}
      >
        <CreateTop />
        <Stage light={theme === 'light' || (theme === 'system' && prefersLight)} hasGlass={hasGlass} />
      </main>
      <LeaveDialog open={open} />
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

interface HistoryProps extends Pick<LayoutProps, 'name' | 'image' | 'open'> {
  inert: boolean;
}

function History({ name, image, open, inert }: HistoryProps) {
  const studio = useStudio();
  const layout = useApplicationLayout();
  const { list, usage } = useStore(studio.history);
  const id = useStudioState(({ session }) => session?.id ?? null);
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
        takeKeys();
        void switchSession(studio, entry ?? undefined, open);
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
