import {
  type CreateNode,
  clipResolutions,
  imageAspectRatios,
  pictureModels,
  pictureResolutions,
  qualities,
} from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { inputMode } from './actions/generate-node';
import { changeNodeSetting, isLocked, nodeOf } from './actions/node-actions';
import { stopWaiting } from './actions/stop-waiting';
import { smallPictureUrl } from './bubbles/small-picture';
import { isRunPending, isVideo, resultOf, runOf } from './graph/graph-records';
import { durationsOf, frameOffsets, imageSettingsOf, videoAspectRatios, videoSettingsOf } from './graph/settings';
import { inspectorPlace } from './inspector-place';
import { Presence } from './scene/presence';
import { frameUrl } from './session/create-requests';
import { type StudioState, useStudio, useStudioState } from './studio';
import './settings-inspector.css';

interface SettingsInspectorProps {
  node: CreateNode;
  /** False on its way out; `exited` follows. */
  visible: boolean;
  exited: () => void;
}

/** How a bubble's picture or clip is to be made. */
export function SettingsInspector({ node, visible, exited }: SettingsInspectorProps) {
  const studio = useStudio();
  const title = useId();
  const panel = useInspectorPanel(node, visible, exited);
  const state = useStudioState((now) => now);
  const { session } = state;
  if (!session) return null;
  const { references, isComplete } = connectedReferences(session, node);
  const isVideoNode = node.kind === 'video';
  const continues = isVideoNode && references.some(isVideo);
  const run = runOf(session, node);
  const isBlocked = isLocked(state, node.id) || run?.status === 'unknown' || (node.key !== undefined && !run);
  const change = (key: string) => (value: unknown) => void changeNodeSetting(studio, node.id, key, value);
  const heading = continues ? 'Continue video' : isVideoNode ? 'Video settings' : 'Image settings';
  const { frameOffset = 0 } = isVideoNode ? videoSettingsOf(node) : {};

  return (
    <section ref={panel} className="create-inspector" aria-labelledby={title} tabIndex={-1} inert={!visible}>
      <div>
        <h2 id={title} className="create-inspector-head">
          <Icon name={isVideoNode ? 'video' : 'image'} />
          {heading}
        </h2>
        <fieldset className="create-model-fields" disabled={isBlocked} aria-labelledby={title}>
          {isVideoNode ? (
            <VideoSettings node={node} references={references} continues={continues} change={change} />
          ) : (
            <ImageSettings node={node} change={change} />
          )}
        </fieldset>
        {references.length > 0 && (
          <div className="create-references" role="group" aria-label="Connected references">
            {references.map((reference, at) => {
              const caption = isVideo(reference) ? 'Starting frame' : `Reference ${at + 1}`;
              const address = isVideo(reference)
                ? frameUrl(session.id, reference.id, frameOffset)
                : smallPictureUrl(session.id, reference);
              return (
                <figure key={`${reference.kind}:${reference.id}:${at}`}>
                  <img src={address} alt={caption} draggable={false} />
                  <figcaption aria-hidden="true">{caption}</figcaption>
                </figure>
              );
            })}
          </div>
        )}
        {!isComplete && (
          <p className="create-missing" role="status">
            Complete the connected sources before generating.
          </p>
        )}
        {isRunPending(session, node) && (
          <button type="button" className="button low" onClick={() => void stopWaiting(studio)}>
            Stop waiting
          </button>
        )}
      </div>
    </section>
  );
}

type Change = (key: string) => (value: unknown) => void;

function ImageSettings({ node, change }: { node: CreateNode; change: Change }) {
  const { model, resolution, aspectRatio, quality, transparent } = imageSettingsOf(node);
  return (
    <>
      <SettingRadioGroup label="Model" value={model} options={pictureModels} change={change('model')} />
      <SettingRadioGroup
        label="Resolution"
        value={resolution}
        options={pictureResolutions}
        change={change('resolution')}
      />
      <SettingRadioGroup
        label="Aspect ratio"
        value={aspectRatio}
        options={imageAspectRatios}
        change={change('aspectRatio')}
        isWide
        hasRatios
      />
      <SettingRadioGroup label="Quality" value={quality} options={qualities} change={change('quality')} isWide />
      <label className="create-switch wide">
        Transparent background
        <input
          className="unseen"
          type="checkbox"
          role="switch"
          checked={transparent}
          onChange={(event) => change('transparent')(event.target.checked)}
        />
        <span className="switch" aria-hidden="true" />
      </label>
    </>
  );
}

interface VideoSettingsProps {
  node: CreateNode;
  references: ReturnType<typeof connectedReferences>['references'];
  continues: boolean;
  change: Change;
}

function VideoSettings({ node, references, continues, change }: VideoSettingsProps) {
  const { resolution, aspect_ratio, duration, mode, frameOffset = 0 } = videoSettingsOf(node);
  return (
    <>
      <FixedSetting label="Model">Base Standard</FixedSetting>
      <SettingRadioGroup
        label="Resolution"
        value={resolution}
        options={clipResolutions}
        change={change('resolution')}
      />
      <SettingRadioGroup
        label="Aspect ratio"
        value={aspect_ratio}
        options={videoAspectRatios}
        change={change('aspect_ratio')}
        isWide
        hasRatios
      />
      <SettingRadioGroup
        label="Duration"
        value={duration}
        options={durationsOf(resolution)}
        nameOf={(seconds) => `${seconds} s`}
        change={change('duration')}
        isWide
      />
      {continues ? (
        <SettingRadioGroup
          label="Starting frame"
          value={frameOffset}
          options={frameOffsets}
          nameOf={(offset) => (offset === 0 ? 'Last frame' : `−${offset} s`)}
          change={change('frameOffset')}
          isWide
        />
      ) : references.length === 1 ? (
        <SettingRadioGroup
          label="Input"
          value={inputMode(mode, references)}
          options={['first_frame', 'references']}
          nameOf={(each) => (each === 'references' ? 'Reference' : 'First frame')}
          change={change('mode')}
          isWide
        />
      ) : (
        <FixedSetting label="Input">{references.length === 0 ? 'Text' : 'References'}</FixedSetting>
      )}
    </>
  );
}

const sentence = (value: string | number) => {
  const text = String(value).replace('_', ' ');
  return text.charAt(0).toUpperCase() + text.slice(1);
};

interface SettingRadioGroupProps<T extends string | number> {
  label: string;
  value: T;
  options: readonly T[];
  nameOf?: (option: T) => string;
  change: (value: T) => void;
  isWide?: boolean;
  /** The options are ratios, and each shows its own. */
  hasRatios?: boolean;
}

function SettingRadioGroup<T extends string | number>(props: SettingRadioGroupProps<T>) {
  const { label, value, options, nameOf = sentence, change, isWide, hasRatios } = props;
  const name = useId();
  return (
    <fieldset className={isWide ? 'create-setting wide' : 'create-setting'}>
      <legend>{label}</legend>
      <div className="create-choices">
        {options.map((option) => (
          <label key={option}>
            <input
              className="unseen"
              type="radio"
              name={name}
              checked={option === value}
              onChange={() => change(option)}
            />
            <span>
              {hasRatios && <i style={{ aspectRatio: String(option).replace(':', ' / ') }} />}
              {nameOf(option)}
            </span>
          </label>
        ))}
      </div>
    </fieldset>
  );
}

function FixedSetting({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="create-setting">
      <span className="create-setting-name">{label}</span>
      <span className="create-setting-fixed">{children}</span>
    </div>
  );
}

/** The pictures and clips that flow into a node: what their sources show now, else what they showed when connected. */
function connectedReferences(session: NonNullable<StudioState['session']>, { id }: CreateNode) {
  const sources = session.graph.edges.flatMap((edge) => {
    const source = nodeOf({ session }, edge.from);
    return edge.to === id && source && source.kind !== 'instruction'
      ? [resultOf(session, source) ?? edge.reference]
      : [];
  });
  const references = sources.filter((reference) => reference !== undefined);
  return { references, isComplete: references.length === sources.length };
}

/** Keeps the panel beside its bubble and in the window, on a sheet of glass of its size. */
function useInspectorPanel(node: CreateNode, visible: boolean, exited: () => void) {
  const { scene, store } = useStudio();
  const panel = useRef<HTMLElement>(null);
  const presence = useRef<Presence>(undefined);
  const { id } = node;

  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return undefined;
    const place = () => {
      const centre = scene.centres.get(id);
      if (!centre) return;
      const isCard = !scene.bodies.has(id);
      const { x, y, height } = inspectorPlace(scene, centre, isCard, element);
      const scale = made.value;
      element.style.setProperty('--settings-max-height', `${height}px`);
      element.style.transform = `translate(${x}px, ${y}px) scale(${scale})`;
      const halfWidth = element.offsetWidth / 2;
      const halfHeight = element.offsetHeight / 2;
      scene.floating.set('inspector', {
        x: x + halfWidth,
        y: y + halfHeight,
        halfWidth: halfWidth * scale,
        halfHeight: halfHeight * scale,
        cornerRadius: Math.min(48, halfHeight) * scale,
      });
      scene.redraw();
    };
    const made = new Presence(scene, place);
    presence.current = made;
    const observer = new ResizeObserver(place);
    observer.observe(element);
    const stops = [scene.followView(place), scene.follow([id], place)];
    window.visualViewport?.addEventListener('resize', place);
    window.visualViewport?.addEventListener('scroll', place);
    return () => {
      made.end();
      observer.disconnect();
      for (const stop of stops) stop();
      window.visualViewport?.removeEventListener('resize', place);
      window.visualViewport?.removeEventListener('scroll', place);
      scene.floating.delete('inspector');
      scene.redraw();
    };
  }, [scene, id]);

  useLayoutEffect(() => {
    if (visible) panel.current?.focus({ preventScroll: true });
  }, [id, visible]);

  useLayoutEffect(() => {
    presence.current?.show(visible, visible ? undefined : exited);
    if (!visible) return undefined;
    const press = ({ target }: Event) => {
      const isOutside = target instanceof Node && !panel.current?.contains(target);
      if (isOutside) store.setState(({ inspected }) => (inspected === id ? { inspected: undefined } : {}));
    };
    window.addEventListener('pointerdown', press, true);
    return () => window.removeEventListener('pointerdown', press, true);
  }, [store, id, visible, exited]);
  return panel;
}
