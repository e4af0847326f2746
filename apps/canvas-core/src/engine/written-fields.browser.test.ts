import { expect, test } from 'vitest';
import { findLayerInDoc } from '../document/find-layer';
import { inlineStyle, layerCssDeclarations } from '../markup/css-declarations';
import { box, documentWith, frame, text } from '../testing/documents';
import { mapRawPatch } from '../tools/arguments/patches';
import { CanvasSessionEngine } from './session-engine';

function drawn(css: string): Record<string, string> {
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = `position: absolute; ${css}`;
  const style = getComputedStyle(element);
  const values = Object.fromEntries(Array.from(style, (name) => [name, style.getPropertyValue(name)]));
  element.remove();
  return values;
}

test.each([
  'border: 1px solid red; border-color: beige; border: 2px dashed blue',
  'border: 1px solid red; border-color: beige blue; border-top: 3px solid green',
  'border: none; border-bottom: 2px solid red',
  'padding-top: 3px; padding: 8px; padding-left: 5px',
  'margin-left: 3px; margin-inline: 8px; margin-left: 5px',
  'inset: 8px; left: 3px; inset: 5px',
  'border-top-left-radius: 3px; border-radius: 8px',
  'background: linear-gradient(red, blue) 3px 4px / 20px 20px; background-color: red; background: green',
  'background: linear-gradient(red, blue) 3px 4px / 20px 20px; background-color: green',
  'font-size: 11px; font: 700 20px/30px serif; line-height: 22px',
  'flex-grow: 3; flex: 1 1 10px; flex-basis: 30px',
  'flex-flow: row wrap; flex-direction: column',
  'place-items: center; align-items: end',
  'text-decoration: underline; text-decoration-color: red; text-decoration-thickness: 3px',
  'text-decoration-color: red; text-decoration: underline',
  'mask-image: linear-gradient(red, blue); mask: none',
])('what is written last counts, as in CSS: %s', (css) => {
  const style = { position: 'absolute' };
  const layers = [box('box', [], { style }), text('text', { style })];
  const engine = new CanvasSessionEngine(documentWith([frame('frm_a', layers)]));
  for (const id of ['box', 'text']) {
    const layer = () => findLayerInDoc(engine.snapshot(), id)?.layer ?? text(id);
    for (const declaration of css.split('; ')) {
      const [property = '', value] = declaration.split(': ');
      const patch = mapRawPatch({ layer_id: id, set_style: { [property]: value } }, layer);
      engine.editLayers([patch], { actor: 'agent' });
    }
    expect(drawn(inlineStyle(layerCssDeclarations(layer())))).toEqual(drawn(css));
  }
});
