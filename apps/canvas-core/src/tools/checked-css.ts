import { invalidInput } from '../design/checked-arguments';
import { visitLayers } from '../design/variant-targets';
import { type Fields, textOf } from '../document/fields';
import type { LayerNode } from '../document/types';
import type { LayerPatch } from '../engine/plan-edits';
import { type Declaration, writtenDeclarations } from '../markup/css-declarations';
import { isSafeDeclaration } from '../markup/safe-markup';
import type { CanvasMcpServer } from '../mcp/canvas-server';
import { withExtraCss } from './arguments/design-fields';

/** Refuses CSS that would be kept and never be seen. Only a browser knows all of it; without one, what is unsafe. */
export async function checkCss(
  { runtime }: Pick<CanvasMcpServer, 'runtime'>,
  declarations: readonly Declaration[],
): Promise<void> {
  const unsafe = declarations.filter(([property, value]) => !isSafeDeclaration(property, value));
  const safe = declarations.filter((each) => !unsafe.includes(each));
  const unknown = safe.length > 0 ? await runtime?.unknownCss(safe).catch(() => undefined) : undefined;
  const refused = [...unsafe, ...(unknown ?? [])];
  if (refused.length === 0) return;
  const told = new Set(refused.map(([property, value]) => `${property}: ${value.slice(0, LONGEST_VALUE)}`));
  throw invalidInput(
    `This CSS does nothing on a canvas: ${[...told].join('; ')}. Use properties and values that browsers know, and nothing fixed, animated or loaded.`,
  );
}

const LONGEST_VALUE = 100;

export function cssOfPatch(patch: LayerPatch): Declaration[] {
  const { setStyle = {}, resize, setLayout: layout, setEffects: effects, setTypography: typography } = patch;
  return [
    ...writtenDeclarations({ style: { ...withExtraCss(setStyle), ...resize }, layout, effects, typography }),
    ...paintOf({ ...patch.setIcon, ...patch.replacePath }),
  ];
}

export function cssOfLayer(layer: LayerNode): Declaration[] {
  const declarations: Declaration[] = [];
  visitLayers([layer], (each) => declarations.push(...writtenDeclarations(each), ...paintOf({ ...each })));
  return declarations;
}

/** Icons and paths have colours beside their style. */
function paintOf(fields: Fields): Declaration[] {
  return ['color', 'fill', 'stroke'].flatMap((name): Declaration[] => {
    const value = textOf(fields[name]);
    return value ? [[name, value]] : [];
  });
}
