/*
 * Draws serialized layers in a real browser and inspects the resulting elements, rules and layout
 * instead of the markup text, because the parser decides what a string becomes. One part builds
 * random documents from awkward strings and walks everything drawn from them; the other uses small
 * hand-made layers whose structure or size a browser could easily change. Both go through draw,
 * which leaves its host in the page until the hook after the test clears the body.
 */
import { afterEach, expect, test } from 'vitest';
import type { CanvasDocument, FieldMap, LayerNode } from '../document/types';
import { box, documentWith, frame, icon, path, shape, text } from '../testing/documents';
import { createRandom, type Random } from '../testing/random';
import { CANVAS_BASE_RESET_CSS } from './document-css';
import { serializeFrameToHtmlCss, serializePageLayerToHtmlCss } from './layer-html';
import { FORBIDDEN_ELEMENTS } from './safe-markup';
import { SVG_PRIMITIVE_TAGS } from './svg-shapes';

afterEach(() => document.body.replaceChildren());

/** Parses markup the way it is shown in a page: styles and elements in one shadow root. */
function draw({ html, css }: { html: string; css: string }): ShadowRoot {
  const host = document.body.appendChild(document.createElement('div'));
  const root = host.attachShadow({ mode: 'open' });
  root.innerHTML = `<style>${css}</style>${html}`;
  return root;
}

/**
 * Fixed seeds, 1, 7920, 15839 and so on, which also appear in the test names, so that a failing
 * document can be built again by itself. Adding or reordering random draws changes what a seed
 * stands for.
 */
const seeds = Array.from({ length: 150 }, (_, index) => index * 7919 + 1);

test.each(seeds)('a browser finds nothing in the markup of layers but what canvases may hold (seed %i)', (seed) => {
  const random = createRandom(seed);
  const layers = Array.from({ length: 4 }, () => hostileLayer(random, 3));
  const tokens = { colors: hostileTokens(random), fonts: hostileTokens(random), spacing: {}, radii: {}, shadows: {} };
  const doc: CanvasDocument = { ...documentWith([]), tokens };
  const background = hostileText(random);
  const whole = frame(hostileText(random), layers, {
    name: hostileText(random),
    background,
    style: hostileStyle(random),
  });
  const [loose] = layers;
  // The first layer is drawn twice, inside the frame and alone, because the two serializers are
  // separate ways into the markup.
  for (const markup of [
    serializeFrameToHtmlCss(doc, whole),
    ...(loose ? [serializePageLayerToHtmlCss(doc, loose)] : []),
  ]) {
    const root = draw(markup);
    // Text nodes count here too. A value that closes its element or the style too early leaves
    // something behind the drawn element, and this list is then no longer empty.
    const [style, drawn, ...more] = root.childNodes;
    expect(more, 'one element beside its style').toEqual([]);
    expect(drawn).toBeInstanceOf(Element);
    if (style instanceof HTMLStyleElement) checkRules(style.sheet);
    for (const element of root.querySelectorAll(':not(:first-child:is(style))')) checkElement(element);
    // Nothing resets this flag between seeds, so once a script has set it, later seeds in the same
    // page fail as well; look at the first failure.
    expect(Reflect.get(window, 'attacked')).toBeUndefined();
  }
});

function checkRules(sheet: CSSStyleSheet | null): void {
  for (const rule of sheet?.cssRules ?? []) {
    expect(rule).toBeInstanceOf(CSSStyleRule);
    if (!(rule instanceof CSSStyleRule)) continue;
    // Matches the selector as the browser writes it back after parsing. Of the four endings that
    // hostileLayer picks from, only "::first-letter" and "::first-line" may arrive here.
    expect(rule.selectorText).toMatch(
      /^(:host, \.cv-frame-scope|\[data-layer-id="(?:[^"\\]|\\.)*"\]::first-(letter|line))$/,
    );
    checkDeclarations(rule.style);
  }
}

/** Also those of the application itself, which answers them as its user. */
const NETWORK = /(?<![\w-])(?:url\(\s*["']?(?!data:|#)|image-set\()/i;
/**
 * The added names are elements whose content the parser treats in a special way: as plain text, as
 * in textarea, or set apart in a fragment, as in template.
 */
const refused = new Set([...FORBIDDEN_ELEMENTS, 'style', 'template', 'textarea', 'title', 'plaintext']);
const drawing = new Set<string>(['svg', ...SVG_PRIMITIVE_TAGS]);

function checkElement(element: Element): void {
  expect(refused).not.toContain(element.localName);
  // SVG elements must be on a list of known shapes, whereas HTML elements only must not be on the
  // refused one.
  if (element instanceof SVGElement) expect(drawing).toContain(element.localName);
  for (const { name, value } of element.attributes) {
    // Ignoring case lets "viewBox" through and still refuses "ONLOAD".
    expect(name).toMatch(/^(?!on)[a-z][a-z0-9-]*$/i);
    expect(['src', 'href', 'xlink:href', 'srcset', 'action']).not.toContain(name);
    // These two attributes take paint, which may be a url(); references to "#" and data addresses
    // pass.
    if (['fill', 'stroke'].includes(name)) expect(value).not.toMatch(NETWORK);
  }
  if (element instanceof HTMLElement || element instanceof SVGElement) checkDeclarations(element.style);
}

/**
 * Reads the parsed style, in which escapes are already resolved: "f\69xed" has become "fixed" by
 * now and would be caught, though the markup never spells that word.
 */
function checkDeclarations(style: CSSStyleDeclaration): void {
  expect(style.position).not.toBe('fixed');
  expect(style.animationName).toMatch(/^(|none)$/);
  expect(style.cssText).not.toMatch(NETWORK);
}

/**
 * The entries aim at different boundaries: the quote of an attribute, the end of the style
 * element, the end of a declaration or rule, comments, addresses, escapes and line breaks inside
 * strings.
 */
const ATTACKS = [
  '"><script>window.attacked = 1</script>',
  '"><img src=x onerror="window.attacked = 1">',
  "'><svg onload='window.attacked = 1'>",
  '</style><script>window.attacked = 1</script>',
  '} * { display: none } x {',
  '"], * { color: red } [a="',
  'red; position: fixed',
  'red } body { display: none',
  '</div></div><p>out</p>',
  '<!-- ',
  '/* ',
  'url(https://example.org/x.png)',
  'url("https://example.org/x.png")',
  'url(/api/files)',
  'url(files)',
  'image-set("/api/files" 1x)',
  '\\75rl(https://example.org/x.png)',
  'url(a") } * { display: none } x { y: url("b)',
  '"unclosed',
  'ends with \\',
  'f\\69xed',
  'a\nb "\n c',
  '&quot;&lt;script&gt;',
];
/**
 * Plain values let some declarations get through, so that the checks have something to look at;
 * the variable fits the token name "a" in hostileTokens.
 */
const WORDS = ['', 'red', 'fixed', 'absolute', '10px', 'a b', 'var(--cv-color-a)', '"quoted"', 'javascript:alert(1)'];
/**
 * The lists are split at spaces, so the name that contains a space itself needs an entry of its
 * own.
 */
const TAGS = [
  ...'p h1 div SPAN svg script ScRiPt style template textarea title plaintext iframe object form link'.split(' '),
  ...'noscript xmp text math input a 1p x-y'.split(' '),
  'x onclick=1',
];
const ATTRIBUTES = [
  'onload',
  'onclick',
  'href',
  'xlink:href',
  'style',
  'fill',
  'x',
  'transform',
  'x y',
  '"><script',
  'ONLOAD',
];
const PROPERTIES = [
  'color',
  'position',
  'POSITION',
  'animation',
  'animation-name',
  'background',
  'x;y',
  'a{',
  '--p',
  'font-family',
];

/**
 * Half of the texts are an attack alone, and 0.5 × 0.2 = 0.1 are a word with one appended, which
 * leaves about 0.4 harmless.
 */
function hostileText(random: Random): string {
  return random.chance(0.5)
    ? random.pick(ATTACKS)
    : random.pick(WORDS) + (random.chance(0.2) ? random.pick(ATTACKS) : '');
}

/**
 * Names are drawn with repeats and a later one replaces an earlier one, so the map has one to
 * three entries.
 */
function hostileMap(random: Random, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(Array.from({ length: 3 }, () => [random.pick(names), hostileText(random)]));
}

function hostileTokens(random: Random): Record<string, string> {
  return hostileMap(random, ['a', 'b-c', ...ATTACKS]);
}

function hostileStyle(random: Random): FieldMap {
  return {
    ...hostileMap(random, ['fill', 'width', 'position', 'gradient', 'shadow', 'left', 'transform']),
    ...(random.chance(0.5) && { stroke: { width: 2, color: hostileText(random), align: 'inside' } }),
    extraCss: hostileMap(random, PROPERTIES),
  };
}

/**
 * A box has two children while depth is above zero, so a call with depth 3 gives at most 1 + 2 + 4
 * + 8 = 15 layers.
 */
function hostileLayer(random: Random, depth: number): LayerNode {
  const pseudo = random.pick(['::first-letter', '::first-line', '::before', ', *']);
  const common = {
    name: hostileText(random),
    tag: random.pick(TAGS),
    style: hostileStyle(random),
    typography: hostileMap(random, ['fontFamily', 'color', 'fontSize']),
    pseudoCss: [{ pseudo, decls: hostileMap(random, PROPERTIES) }],
  };
  const id = hostileText(random);
  // Stored files may hold what the types rule out.
  const tag = random.pick<string>([...SVG_PRIMITIVE_TAGS, 'script', 'foreignObject', 'image']) as 'path';
  const primitives = [{ tag, d: hostileText(random), attrs: hostileMap(random, ATTRIBUTES) }];
  const paint = { fill: hostileText(random), stroke: hostileText(random), viewBox: hostileText(random) };
  // Picks a function and then calls it, so only the chosen kind uses up random draws and only a
  // box goes deeper.
  return random.pick([
    () => text(id, { ...common, content: hostileText(random) }),
    () => shape(id, { ...common, shape: random.pick(['rect', 'line', 'ellipse']) }),
    () => icon(id, { ...common, iconName: hostileText(random), color: hostileText(random) }),
    () => path(id, { ...common, ...paint, primitives }),
    () =>
      ({ ...common, id, kind: 'image', assetId: hostileText(random), alt: hostileText(random), fit: 'cover' }) as const,
    () => box(id, depth > 0 ? [hostileLayer(random, depth - 1), hostileLayer(random, depth - 1)] : [], common),
  ])();
}

// A div would end the paragraph when parsed and push the text after it outside.
test('a paragraph keeps a decoration drawn inside it, and the text after it', () => {
  const dot = shape('dot', { style: { width: '6px', height: '6px', fill: 'red' } });
  const paragraph = box('words', [dot, text('run', { tag: 'span', content: 'after' })], { tag: 'p' });
  const root = draw(serializePageLayerToHtmlCss(documentWith([]), paragraph));
  const drawn = root.querySelector<HTMLElement>('p > [data-layer-id=dot]');
  expect(drawn?.offsetWidth).toBe(6);
  expect(root.querySelector('p')?.textContent).toBe('after');
});

type Tree = readonly [id: string | null, ...children: Tree[]];

const layerTree = (layer: LayerNode): Tree => [
  layer.id,
  ...(layer.kind === 'frame' ? layer.children.map(layerTree) : []),
];

/** The elements of layers; one without a name of its own, as a browser adds it to a table, counts as its content. */
const drawnTree = (element: Element): Tree => [element.getAttribute('data-layer-id'), ...drawnIn(element)];
/**
 * Looks through elements without an id, so a tbody that the parser inserts between table and row
 * doesn't change the tree.
 */
const drawnIn = (element: Element): Tree[] =>
  [...element.children].flatMap((child) => (child.hasAttribute('data-layer-id') ? [drawnTree(child)] : drawnIn(child)));

/**
 * The tag serves as the id too, which keeps the compared trees readable.
 */
const tagged = (tag: string, ...children: LayerNode[]) => box(tag, children, { tag });
const cell = (id: string) => text(id, { tag: 'td' });
const row = (...children: LayerNode[]) => tagged('tr', ...children);

// Some cases would be torn apart if their tags were written as they are, such as a link in a link
// even with a div between. Others must simply stay: an inner li whose nearest list is the ol is
// allowed, while one directly in another li is not.
test.each<[string, LayerNode]>([
  ['an icon that nobody can draw', tagged('div', icon('unknown'), text('after'))],
  ['a link in a card that is a link', tagged('a', tagged('div', text('link', { tag: 'a' })), text('after'))],
  ['a button in a button', tagged('button', text('inner', { tag: 'button' }), text('after', { tag: 'span' }))],
  ['a heading in a heading', tagged('h1', text('h2', { tag: 'h2' }), text('after', { tag: 'span' }))],
  ['a list item in a list item', tagged('ul', tagged('li', text('inner', { tag: 'li' }), text('after')))],
  ['a list in a list', tagged('ul', tagged('li', tagged('ol', text('inner', { tag: 'li' }))))],
  ['an empty cell', tagged('table', row(shape('empty', { tag: 'td' }), cell('full')))],
  ['columns', tagged('table', tagged('colgroup', shape('col', { tag: 'col' })), tagged('tbody', row(cell('a'))))],
  ['a group of rows', tagged('table', tagged('tbody', tagged('div', row(cell('a'))), text('row', { tag: 'tr' })))],
  ['a cell outside of every table', tagged('div', cell('a'), row(cell('b')))],
])('a browser leaves %s where it is', (_, layer) => {
  // The text "last" shows whether the layer before it was closed properly; otherwise it would turn
  // up inside that layer.
  const markup = serializeFrameToHtmlCss(documentWith([]), frame('f', [layer, text('last')]), {
    resolveIconSvg: () => undefined,
  });
  expect(drawnIn(draw(markup).lastElementChild ?? document.body)).toEqual([layerTree(layer), ['last']]);
});

test('cells keep their columns beside an empty one and in a group', () => {
  const corner = row(shape('corner', { tag: 'th', style: { width: '40px', height: '10px' } }), cell('right'));
  // The second table has a div between body and row, which is no table part, so real table tags
  // can't be kept there and the columns must come from display values.
  for (const rows of [[corner], [tagged('div', corner)]]) {
    const table = tagged('table', tagged('tbody', ...rows));
    const root = draw(serializePageLayerToHtmlCss(documentWith([]), table));
    const [left, right] = ['corner', 'right'].map((id) => root.querySelector(`[data-layer-id=${id}]`));
    // If the left cell is missing, 1e9 takes its place, a position that nothing reaches, so the
    // test fails.
    expect(right?.getBoundingClientRect().left).toBeGreaterThanOrEqual(left?.getBoundingClientRect().right ?? 1e9);
  }
});

// In a flex row the text starts where the icon's box ends, so its offset shows whether room was
// kept.
test('an icon without a drawing keeps its place', () => {
  const row = box('row', [icon('unknown'), text('after')], { layout: { display: 'flex' } });
  const root = draw(serializePageLayerToHtmlCss(documentWith([]), row, { resolveIconSvg: () => undefined }));
  expect(root.querySelector<HTMLElement>('[data-layer-id=after]')?.offsetLeft).toBe(20);
});

// A closed details element hides all but its summary, so finding the answer in the tree would
// prove too little.
test('an answer under its question is drawn', () => {
  const details = tagged('details', text('question', { tag: 'summary' }), text('answer'));
  const root = draw(serializePageLayerToHtmlCss(documentWith([]), details));
  expect(root.querySelector('[data-layer-id=answer]')?.checkVisibility()).toBe(true);
});

// The parser drops one line break right after the opening pre tag, so the markup needs an extra
// one for both to survive.
test('code keeps the empty line that it begins with', () => {
  const root = draw(serializePageLayerToHtmlCss(documentWith([]), text('code', { tag: 'pre', content: '\n\na' })));
  expect(root.querySelector('pre')?.textContent).toBe('\n\na');
});

test('variables may have names in every script', () => {
  const doc = documentWith([]);
  const tokens = { ...doc.tokens, colors: { 主色: 'rgb(1, 2, 3)' }, spacing: { größe: '30px' } };
  // The width takes two steps: the property set on the outer box points to the spacing token,
  // which holds 30px.
  const inner = shape('inner', { style: { fill: 'var(--cv-color-主色)', width: 'var(--_ширина)' } });
  const outer = box('outer', [inner], { style: { extraCss: { '--_ширина': 'var(--cv-space-größe)' } } });
  const drawn = draw(serializePageLayerToHtmlCss({ ...doc, tokens }, outer)).querySelector('[data-layer-id=inner]');
  expect(drawn && getComputedStyle(drawn)).toMatchObject({ backgroundColor: 'rgb(1, 2, 3)', width: '30px' });
});

test('a described picture has its size also between words', () => {
  const picture = {
    id: 'i',
    name: 'Lake',
    kind: 'image',
    tag: 'img',
    assetId: '',
    alt: 'A lake',
    fit: 'cover',
  } as const;
  const { html, css } = serializeFrameToHtmlCss(
    documentWith([]),
    frame('f', [{ ...picture, style: { width: '50%', height: '60px' } }], { width: 400 }),
  );
  // Only the given CSS is in the shadow root, so the base rules for pictures are put in front
  // here. Half of the frame's 400 gives the expected width of 200.
  const drawn = draw({ html, css: `${CANVAS_BASE_RESET_CSS}${css}` }).querySelector('img');
  expect(drawn?.getBoundingClientRect()).toMatchObject({ width: 200, height: 60 });
});
