import './families.css';

interface Family {
  name: string;
  /** File of the mark below `/model-families/`. */
  mark: string;
}

/** By the letters a model id begins with. */
const families: ReadonlyMap<string, Family> = new Map([
  ['deepseek', { name: 'DeepSeek', mark: 'deepseek' }],
  ['mimo', { name: 'MiMo', mark: 'xiaomimimo' }],
  ['glm', { name: 'GLM', mark: 'zai' }],
  ['kimi', { name: 'Kimi', mark: 'kimi' }],
  ['claude', { name: 'Claude', mark: 'claude' }],
  ['gpt', { name: 'GPT', mark: 'openai' }],
  ['openai', { name: 'GPT', mark: 'openai' }],
  ['grok', { name: 'Grok', mark: 'grok' }],
  ['minimax', { name: 'MiniMax', mark: 'minimax' }],
  ['qwen', { name: 'Qwen', mark: 'qwen' }],
  ['muse', { name: 'Muse', mark: 'muse' }],
  ['gemini', { name: 'Gemini', mark: 'gemini' }],
]);

const familyOf = (id: string) => families.get(/^[a-z]*/.exec(id)?.[0] ?? '');

export function modelFamilyName(id: string): string {
  return familyOf(id)?.name ?? 'Other models';
}

/** The mark of a model's family, or of the product for "auto", in the colour of the text. */
export function ModelFamilyIcon({ model }: { model: string }) {
  const mark = familyOf(model)?.mark;
  if (!mark && model !== 'auto') return null;
  const image = `url("${mark ? `/model-families/${mark}.svg` : '/brand/varnok-black.svg'}")`;
  return (
    <span className="chat-model-family-icon" aria-hidden="true" style={{ maskImage: image, WebkitMaskImage: image }} />
  );
}
