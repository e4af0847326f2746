/*
 * Decides which actions a bubble offers, how each one looks, and which of them rest while the
 * bubble is locked. It holds no state: the ring's component passes in what it knows of the bubble
 * and gets back an ordered list, then asks for the look of each entry.
 */
import type { CreateNode } from '@varnok/desktop/shared/service-records';
import type { IconName } from '@varnok/shell/kit/icon';

export type OrbitOption =
  'instruction' | 'image' | 'video' | 'generate' | 'stop' | 'settings' | 'attach' | 'preview' | 'delete';

interface OptionLook {
  label: string;
  icon: IconName;
  /** Where the label says too little. */
  name?: string;
}

/**
 * The Record type demands an entry for each option, so a new one without a look does not compile.
 */
const looks: Readonly<Record<OrbitOption, OptionLook>> = {
  instruction: { label: 'Instruction', icon: 'text-cursor-input' },
  image: { label: 'Image', icon: 'image' },
  video: { label: 'Video', icon: 'video' },
  generate: { label: 'Generate', icon: 'arrow-up' },
  stop: { label: 'Stop', icon: 'x' },
  settings: { label: 'Settings', icon: 'sliders-horizontal' },
  attach: { label: 'Attach', icon: 'image-plus' },
  preview: { label: 'Preview', icon: 'image' },
  delete: { label: 'Delete', icon: 'trash', name: 'Delete bubble' },
};
const EDIT: OptionLook = { label: 'Edit', icon: 'text-cursor-input' };

export const lookOf = (option: OrbitOption, kind: CreateNode['kind']) =>
  option === 'settings' && kind === 'instruction' ? EDIT : looks[option];

interface RingOf {
  kind: CreateNode['kind'];
  hasInputs: boolean;
  hasPicture: boolean;
  /** Opened by a right click. */
  contextual: boolean;
  isBeingMade: boolean;
}

/** What a bubble offers, in the order of its ring. */
export function orbitOptions({ kind, hasInputs, hasPicture, contextual, isBeingMade }: RingOf): OrbitOption[] {
  // A bubble without a kind is first asked what it shall be.
  if (!kind) return ['instruction', 'image', 'video', 'delete'];
  if (kind === 'instruction') return ['settings', 'delete'];
  // Each option is paired with its condition, and the order here is the order on the ring.
  // Generate and stop exclude each other. An image with inputs and a picture, opened by a right
  // click, gets generate, settings, attach, preview, delete; while it is being made, stop takes
  // the place of generate.
  const options: [OrbitOption, boolean][] = [
    ['generate', hasInputs && !isBeingMade],
    ['stop', isBeingMade],
    ['settings', true],
    ['attach', kind !== 'video'],
    ['preview', contextual && hasPicture],
    ['delete', contextual],
  ];
  return options.filter(([, isOffered]) => isOffered).map(([option]) => option);
}

/** While something is made of a bubble, it can still be looked at. */
export const restsWhileLocked = (option: OrbitOption) => !['stop', 'settings', 'preview'].includes(option);
