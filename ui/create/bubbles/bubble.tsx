/*
 * Draws one node of the graph as an article around a `BubbleBody`, which is made in a layout
 * effect, so the layers inside need a second render to appear. Which layer is seen depends on
 * whether the node is being made, on what `resultOf` finds, and on the pair `hasMist` and
 * `painted`, which carries the change from old content to new: the mist covers the old, the result
 * is made ready, then the mist goes. Opening and closing for pointer and focus goes straight to
 * the body, without a render.
 */
import type { CreateNode, CreateReference, CreateRun } from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { cutText } from '@varnok/shell/lib/cut-text';
import { memo, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { isBeingMade, openActionsOf } from '../actions/node-actions';
import { isPicture, isVideo, resultOf, runOf } from '../graph/graph-records';
import { aspectRatioOf } from '../graph/settings';
import { useStudio, useStudioState } from '../studio';
import { BubbleBody, RIM } from './bubble-body';
import { GenerationSurface } from './generation-surface';
import { InstructionBubble } from './instruction-bubble';
import { MembraneBubble } from './membrane-bubble';
import { PhotoBubble } from './photo-bubble';
import { useControl } from './use-control';
import { posterUrl, VideoCard } from './video-card';
import './bubble.css';

interface BubbleProps {
  node: CreateNode;
  /** False on its way out; `exited` follows. */
  visible: boolean;
  exited: (id: string) => void;
  light: boolean;
  hasGlass: boolean;
}

const LONGEST_NAME = 60;

/** One node of the graph: its body of glass, and what lies in it. */
export const Bubble = memo(function Bubble({ node, visible, exited, light, hasGlass }: BubbleProps) {
  const studio = useStudio();
  const { id, kind, x, y } = node;
  const session = useStudioState((state) => state.session?.id) ?? '';
  const run = useStudioState((state) => state.session && runOf(state.session, node));
  const isInspected = useStudioState(({ inspected }) => inspected === id);
  const result = useStudioState((state) => state.session && resultOf(state.session, node));
  const isPending = useStudioState((state) => isBeingMade(state, node));
  // Set during render, so that the mist is there in the same pass in which the making begins. It
  // outlasts `isPending`: only the mist's own `exited` or a video card's `entered` takes it back.
  const [hasMist, setHasMist] = useState(false);
  if (isPending && !hasMist) setHasMist(true);
  const hasPicture = isPicture(result) && !isPending;
  /** What can be seen. If it is to be replaced, it stays until the mist has come. */
  const [painted, setPainted] = useState<CreateReference>();
  // With mist in the bubble a clip waits until `painted` is this very result, which the effect
  // below sees to. Without mist it shows at once.
  const hasVideo = isVideo(result) && !isPending && (!hasMist || painted === result);
  // While a picture is made anew, `hasPicture` is false and `hasMist` true, so this is still the
  // old picture in `painted`. Once the mist reports `entered`, `painted` is cleared and nothing is
  // left beneath it.
  const shown = hasPicture || hasVideo ? result : hasMist ? painted : undefined;
  useEffect(() => {
    if (!hasMist || isPending || !result || !isVideo(result)) return;
    const poster = Object.assign(new Image(), { src: posterUrl(session, result) });
    const show = () => setPainted(result);
    // A poster that can't be decoded counts as well, or the clip would stay behind the mist for
    // good.
    void poster.decode().then(show, show);
  }, [hasMist, isPending, session, result]);

  const element = useRef<HTMLElement>(null);
  const [body, setBody] = useState<BubbleBody>();
  // Lets the body be made at the newest place without `x` and `y` among the effect's dependencies.
  // With them, each move would end the body and make another; as it is, `moveTo` below does the
  // moving.
  const place = useRef({ x, y });
  place.current = { x, y };
  useLayoutEffect(() => {
    if (!element.current) return undefined;
    const made = new BubbleBody(studio, { id, element: element.current, place: place.current });
    setBody(made);
    return () => made.end();
  }, [studio, id]);
  useLayoutEffect(() => body?.moveTo({ x, y }), [body, x, y]);
  useLayoutEffect(() => body?.setFlat(hasVideo), [body, hasVideo]);
  // The callback is given only on the way out, so `exited` can't follow a bubble that is to be
  // shown. A new `exited` function runs this again, so the parent should keep it stable.
  useLayoutEffect(() => {
    if (body) body.show(visible, visible ? undefined : () => exited(id));
  }, [body, visible, exited, id]);
  useLayoutEffect(() => {
    // Or the keyboard would go with it.
    if (visible || !element.current?.contains(document.activeElement)) return;
    element.current.closest<HTMLElement>('.create-stage')?.focus({ preventScroll: true });
  }, [visible]);

  /** The bubble opens for the pointer, a picture also for whoever comes to it by keyboard. */
  const follow = () => {
    // Read from the store at the moment of the event, so the handlers need no render to know which
    // node is edited.
    const isEdited = studio.store.getState().edited === id;
    body?.grow(isEdited || body.isHovered || (hasPicture && body.isFocused()));
  };
  const hover = (isOver: boolean) => (event: PointerEvent) => {
    // A touch is not counted as hovering.
    if (body) body.isHovered = isOver && event.pointerType !== 'touch';
    follow();
  };
  // Also true while a picture or clip is being made, since both flags are false then.
  const isEmpty = !hasPicture && !hasVideo && kind !== 'instruction';
  const openActions = (contextual: boolean) => () => openActionsOf(studio, id, contextual);
  // The order decides: a node being made is 'running' even if it has an older result, and 'result'
  // is what remains for one that is not a picture. 'pending' means that no kind has been chosen,
  // not that something is being made.
  const state = isPending
    ? 'running'
    : hasPicture
      ? 'photo'
      : result
        ? 'result'
        : kind === 'instruction'
          ? kind
          : kind
            ? 'draft'
            : 'pending';
  return (
    <article
      ref={element}
      className="create-bubble"
      aria-label={nameOf(node)}
      data-bubble={id}
      data-state={state}
      data-selected={isInspected || undefined}
      inert={!visible}
      onPointerEnter={hover(true)}
      onPointerLeave={hover(false)}
      onFocus={follow}
      onBlur={() => queueMicrotask(follow)}
    >
      {!hasVideo && body && <Outline body={body} />}
      {isEmpty && !hasGlass && body && <MembraneBubble body={body} />}
      {body && shown && isPicture(shown) && (
        <PhotoBubble body={body} session={session} reference={shown} open={openActions(false)} settled={setPainted} />
      )}
      {body && hasMist && (
        <GenerationSurface
          body={body}
          aspectRatio={aspectRatioOf(node)}
          label={kind === 'video' ? 'Creating video' : 'Creating image'}
          visible={isPending || isVideo(result) || (hasPicture && painted !== result)}
          entered={() => setPainted(undefined)}
          exited={() => setHasMist(false)}
        />
      )}
      {body && kind === 'instruction' && <InstructionBubble node={node} body={body} light={light} />}
      {body && shown && isVideo(shown) && (
        <VideoCard
          body={body}
          node={node}
          session={session}
          reference={shown}
          openActions={openActions(false)}
          visible={hasVideo}
          entered={() => {
            // The mist stays `visible` for a video result, so it doesn't fade by itself; it is
            // taken away here, once the card has come. Keeping the clip in `painted` leaves it in
            // sight when the next one begins to be made, until the mist covers it.
            setPainted(shown);
            setHasMist(false);
          }}
        />
      )}
      {body && !shown && (isPending || !result) && kind !== 'instruction' && (
        <EmptyFace body={body} node={node} isMisty={isPending} open={openActions(!kind)} />
      )}
      {run && !run.result && !isPending && <p className="create-node-state">{endOf(run)}</p>}
    </article>
  );
});

/** Stands for the glass where there is none. */
function Outline({ body }: { body: BubbleBody }) {
  const outline = useRef<HTMLDivElement>(null);
  // What `fit` returns serves as the effect's cleanup.
  useLayoutEffect(() => (outline.current ? body.fit(outline.current) : undefined), [body]);
  return <div ref={outline} className="create-wendle-fallback" />;
}

interface EmptyFaceProps {
  body: BubbleBody;
  node: CreateNode;
  /** Something is being made: it can be pressed, and stopped there, but the mist alone is seen. */
  isMisty: boolean;
  open: () => void;
}

/** What a bubble is to become; all of it can be pressed but its rim. */
function EmptyFace({ body, node: { id, kind }, isMisty, open }: EmptyFaceProps) {
  const button = useControl(body);
  useLayoutEffect(() => (button.current ? body.fit(button.current, RIM) : undefined), [body, button]);
  const isAttaching = useStudioState(({ attaching }) => attaching === id);
  // Used only when there is a kind. Without one, or while images are being attached, the visible
  // words name the button instead.
  const name = kind === 'video' ? 'Video' : 'Image';
  return (
    <button
      ref={button}
      type="button"
      className="create-node-label"
      aria-label={kind && !isAttaching ? name : undefined}
      onClick={open}
    >
      {kind && !isMisty && <Icon name={kind === 'video' ? 'video' : 'image'} className="create-node-icon" />}
      {isAttaching ? 'Attaching images…' : !kind && 'Choose action'}
    </button>
  );
}

/**
 * Asked only for a run that has no result and is no longer being made. An unknown status wins over
 * any error text, and an error text wins over 'Stopped'.
 */
function endOf({ status, error }: CreateRun): string {
  if (status === 'unknown') return 'Awaiting reconciliation';
  return error || (status === 'cancelled' ? 'Stopped' : 'Generation interrupted');
}

function nameOf({ kind, name, prompt }: CreateNode): string {
  if (!kind) return 'New bubble';
  // The prompt steps in only when `name` is null or undefined. A video without a name whose prompt
  // is " Two boats " becomes "Video: Two boats"; if only blanks remain, the kind stands alone.
  const words = (name ?? prompt ?? '').trim();
  const kindName = kind === 'instruction' ? 'Instruction' : kind === 'video' ? 'Video' : 'Image';
  return words ? `${kindName}: ${cutText(words, LONGEST_NAME)}` : kindName;
}
