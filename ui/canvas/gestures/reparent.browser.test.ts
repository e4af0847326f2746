import { box, icon, text } from '@varnok/canvas-core/testing/documents';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { boxOnStage, dragLayer, drawnLayer, stage } from '../testing/pointer';
import { showCanvas } from '../testing/show-canvas';

const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
const ontoPage = async (id: string) => {
  const { y, height } = boxOnStage(drawnLayer(id));
  dragLayer(id, 0, stage().clientHeight - y - height / 2 - 20, { ctrlKey: true });
};
const asCopy = async (id: string) => {
  await row(id).click();
  await userEvent.keyboard('{Control>}c{/Control}');
  await row('other').click();
  await userEvent.keyboard('{Control>}v{/Control}');
};

/** As it is drawn, in whichever root it stands. */
function styleOf(name: string): CSSStyleDeclaration | undefined {
  const hosts = Array.from(document.querySelectorAll('.cv-artboard-shadow-host'));
  const [layer] = hosts.flatMap(({ shadowRoot }) => shadowRoot?.querySelector(`[data-layer-name="${name}"]`) ?? []);
  return layer && getComputedStyle(layer);
}

beforeEach(() => page.viewport(1000, 700));

const color = 'rgb(4, 5, 6)';
const both = { color, fontSize: '30px' };

test.each([
  ['words on the page', 'soup', ontoPage, 'soup', both],
  ['an icon on the page', 'star', ontoPage, 'star', { color }],
  ['a card on the page', 'card', ontoPage, 'soup', both],
  ['a copy in another frame', 'soup', asCopy, 'soup copy', both],
])('what looks as the document’s tokens say goes on following them: %s', async (_name, id, move, name, look) => {
  const typography = { color: 'var(--cv-color-ink)', fontSize: 'var(--cv-space-note)' };
  const { shell } = await showCanvas([box('card', [text('soup'), icon('star'), text('bread')], { typography })]);
  const setTokens = (ink: string, note: string) =>
    shell.agent((engine, meta) => engine.setTokens({ colors: { ink }, spacing: { note } }, meta));
  setTokens('rgb(1, 2, 3)', '20px');
  const other = { id: 'other', name: 'other', x: 400, y: 0, width: 300, height: 400, children: [text('end')] };
  shell.agent((engine, meta) => engine.createFrame(other, meta));
  await expect.element(row('other')).toBeVisible();
  await move(id);
  await vi.waitFor(() => expect(shell.calls).toHaveLength(2));
  setTokens(color, '30px');
  await vi.waitFor(() => expect(styleOf(name)).toMatchObject(look));
});
