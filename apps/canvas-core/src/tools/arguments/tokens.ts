import { invalidInput } from '../../design/checked-arguments';
import { isRecord, textOf } from '../../document/fields';
import { type PartialTokens, TOKEN_BUCKETS } from '../../document/new-document';
import type { TokenBucket } from '../../document/types';

/** What models write for the groups of tokens. */
const ALIASES: Readonly<Record<string, TokenBucket>> = {
  color: 'colors',
  font: 'fonts',
  space: 'spacing',
  spaces: 'spacing',
  radius: 'radii',
  shadow: 'shadows',
};

/** Tokens as an agent gives them. What would be left out without a word is refused. */
export function readTokens(value: unknown): PartialTokens | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isRecord(value)) throw invalidInput('tokens takes groups such as {colors: {name: CSS value}}.');
  const tokens: Partial<Record<TokenBucket, Record<string, string>>> = {};
  for (const [name, group] of Object.entries(value)) {
    const bucket = TOKEN_BUCKETS.find((known) => known === name) ?? ALIASES[name];
    if (!bucket || !isRecord(group)) {
      throw invalidInput(
        `tokens.${name} is no group of tokens. Use ${TOKEN_BUCKETS.join(', ')}, each {name: CSS value}.`,
      );
    }
    for (const [token, given] of Object.entries(group)) {
      const text = textOf(given);
      if (text === undefined) throw invalidInput(`tokens.${name}.${token} needs a CSS value as a text.`);
      tokens[bucket] = { ...tokens[bucket], [token]: text };
    }
  }
  return tokens;
}
