import { afterEach, expect, test } from 'vitest';
import type { PreviewSection } from '../state/canvas-state';
import { buildShadowFrameMarkup } from './preview-markup';

afterEach(() => document.body.replaceChildren());

function draw(...sections: Omit<PreviewSection, 'id'>[]): ShadowRoot {
  const root = document.body.appendChild(document.createElement('div')).attachShadow({ mode: 'open' });
  root.innerHTML = buildShadowFrameMarkup({
    frameId: 'frm_"1"',
    width: 300,
    height: 200,
    background: 'rgb(1, 2, 3)',
    frameInlineStyle: 'display: flex',
    baseResetCss: '* { box-sizing: border-box }',
    tokenCss: ':host, .cv-frame-scope { --cv-color-a: rgb(4, 5, 6); }',
    sections: sections.map((section, index) => ({ ...section, id: `sec_"${index}"` })),
    resolveIconSvg: (_catalog, name, size) => (name === 'star' ? `<svg width="${size}"><path d="M0 0" /></svg>` : null),
  });
  return root;
}

test('a frame is shown while it is written', () => {
  const root = draw(
    {
      html: '<style>b { color: rgb(7, 8, 9) }</style><p id="title">One <b>b</b></p></div></div>',
      css: 'p { color: red',
    },
    {
      html: '<icon name="star" size="20" /><icon name="nobody-has-it" /><i>two</i>',
      css: ':root { --accent: rgb(1, 1, 1) } i { color: var(--accent); background: var(--cv-color-a) }',
    },
  );
  const frame = root.querySelector<HTMLElement>('[data-frame-id=\'frm_"1"\']');
  expect(frame?.style).toMatchObject({ width: '300px', display: 'flex', background: 'rgb(1, 2, 3)' });
  expect([...(frame?.children ?? [])].map((section) => section.getAttribute('data-extract-section'))).toEqual([
    'sec_"0"',
    'sec_"1"',
  ]);
  const look = (selector: string) => getComputedStyle(root.querySelector(selector) ?? document.body);
  expect(look('#title').color).toBe('rgb(255, 0, 0)');
  expect(look('b').color).toBe('rgb(7, 8, 9)');
  expect(look('i')).toMatchObject({ color: 'rgb(1, 1, 1)', backgroundColor: 'rgb(4, 5, 6)' });
  const [star, unknown] = root.querySelectorAll<HTMLElement>('[data-canvas-icon]');
  expect(star?.querySelector('svg > path')).not.toBeNull();
  expect(unknown?.offsetWidth).toBe(16);
});

const loaded = () => performance.getEntriesByType('resource').filter(({ name }) => name.includes('leak'));

test('what an agent writes has nothing loaded, and ends no style', async () => {
  const css = [
    'a { background: url(/leak1) }',
    'a { background: \\75rl("/leak2") }',
    'a { --x: "/leak3"; background: image-set(var(--x) 1x) }',
    '@import "/leak4";',
    '@font-face { font-family: f; src: url(/leak5) } a { font-family: f }',
    '/* </style><img src="/leak6"> */ a::before { content: "</style><img src=/leak7>" }',
  ];
  const html = [
    '<a>x</a><img src="/leak10"><img srcset="/leak11 1x"><a style="background: url(\'/leak12\')">x</a>',
    '<svg width="9" height="9"><image href="/leak13" width="9" height="9"/><rect width="9" height="9" fill="url(/leak14#a)"/></svg>',
    '<style>a { border-image: url(/leak15) 1 }</style><table background="/leak16"><tr><td>x</td></tr></table>',
    '<iframe src="/leak17"></iframe><video poster="/leak18"></video><script>fetch("/leak19")</script>',
    '<img src="x" onerror="fetch(\'/leak20\')"><img src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">',
  ];
  const root = draw(...css.map((text) => ({ html: '<a>x</a>', css: text })), ...html.map((text) => ({ html: text })));
  const control = document.body.appendChild(new Image());
  control.src = '/leak-control';
  await expect.poll(loaded).not.toEqual([]);
  await new Promise((done) => setTimeout(done, 300));
  expect(loaded().map(({ name }) => new URL(name).pathname)).toEqual(['/leak-control']);
  expect(root.querySelectorAll('img[src^="data:"]')).toHaveLength(1);
});
