export const backgroundFormats = ['png', 'jpg', 'jpeg', 'webp', 'mp4', 'webm'] as const;
export type BackgroundFormat = (typeof backgroundFormats)[number];

export interface CodeAppearance {
  /** "none", "custom" (the imported file) or the id of a built-in background. */
  background: string;
  /** Kept while another background is chosen. */
  imported: { id: string; name: string; format: BackgroundFormat } | null;
  textSize: 'normal' | 'large';
  threadWidth: 'centered' | 'wide';
}

export interface BackgroundPreset {
  id: string;
  name: string;
  image: string;
  video?: string;
}

export const backgroundPresets: readonly BackgroundPreset[] = [
  { id: 'sky', name: 'Seceda above the clouds', image: '/code-backgrounds/seceda.webp' },
  { id: 'night', name: 'Normandy coast', image: '/code-backgrounds/coast.webp' },
  {
    id: 'moonlit-ocean',
    name: 'Full moon over the ocean',
    image: '/code-backgrounds/moonlit-ocean.webp',
    video: '/code-backgrounds/moonlit-ocean.mp4',
  },
  {
    id: 'rainy-window',
    name: 'Rainy window at night',
    image: '/code-backgrounds/rainy-window.webp',
    video: '/code-backgrounds/rainy-window.mp4',
  },
];

export const defaultCodeAppearance: CodeAppearance = {
  background: 'none',
  imported: null,
  textSize: 'normal',
  threadWidth: 'centered',
};
