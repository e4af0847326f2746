/*
 * Runs the reviews against a real session engine and a fake renderer, which derives its
 * measurements and findings from the layers themselves. A test changes the document through a
 * helper that takes a snapshot before and after, starts the review and hands back its promise. The
 * tests then compare the rows of the review, the frames that were drawn and the heads that were
 * announced. Engine, reviews and renderer keep their state within a test, so later writes build on
 * the earlier ones.
 */
import { expect, test } from 'vitest';
import type { CanvasDocument } from '../document/types';
import { CanvasSessionEngine } from '../engine/session-engine';
import type { RenderedElement } from '../render/in-page/rendered-metrics';
import { documentWith, frame, shape, text } from '../testing/documents';
import type { AuditFrame } from './measured-roots';
import type { RenderWarning } from './warning-texts';
import { summarizeAgentRenderWarnings } from './warning-texts';
import { type CanvasReviewHead, CanvasReviews } from './write-reviews';

/**
 * The fake renderer reports these for every layer, whatever its style says. The property-loss test
 * relies on the opacity of 1.
 */
const STYLES = { writingMode: 'horizontal-tb', textOrientation: 'mixed', opacity: '1', mixBlendMode: 'normal' };

/** A renderer whose layers lie where their style says; a text "clipped" is, and of one "hidden" little is seen. */
function renderer() {
  // Ids of the frames in the order they were drawn. A failing audit throws before it adds one, so
  // failed attempts don't show here.
  const rendered: string[] = [];
  let failure: Error | undefined;
  const audit: AuditFrame = async ({ frame: root, onMetrics }) => {
    // Gives control back before anything is measured, so a test can start a second write while the
    // first review is still under way.
    await Promise.resolve();
    if (failure) throw failure;
    if (!root) return [];
    rendered.push(root.id);
    const elements = root.children.map((layer) => {
      const { id, name, kind, style } = layer;
      const rect = { x: Number(style?.x ?? 0), y: 0, width: 10, height: 10 };
      const rawText = layer.kind === 'text' ? layer.content : '';
      const element = { layerId: id, layerName: name, kind, rawText, rect, styles: STYLES };
      // Only 4 of the 10 units of height remain in sight. The audit itself reports nothing for
      // such a text, so a warning about it has to come from comparing two states.
      const shownRect = rawText === 'hidden' ? { ...rect, height: 4 } : undefined;
      return { ...element, shownRect } as unknown as RenderedElement;
    });
    const clipped = root.children.filter((layer) => layer.kind === 'text' && layer.content === 'clipped');
    const findings = clipped.map(
      ({ id }): RenderWarning => ({ code: 'text-clip', severity: 'error', layerId: id, message: 'Clipped.' }),
    );
    const frameRect = { x: 0, y: 0, width: root.width, height: root.height };
    onMetrics?.({ elapsedMs: 0, frameRect, elements, fonts: [] }, findings);
    return findings.map(({ code, message }) => `[${code}] ${message}`);
  };
  // Called without an error, fail makes the renderer work again.
  return { audit, rendered, fail: (error?: Error) => void (failure = error) };
}

function canvas(doc: CanvasDocument, audit?: AuditFrame) {
  const engine = new CanvasSessionEngine(doc);
  const heads: CanvasReviewHead[] = [];
  const reviews = new CanvasReviews(engine, '/project', audit, (head) => heads.push(head));
  /** One agent's write with its review. */
  const write = (change: () => { readonly changedIds: readonly string[] }, source = {}) => {
    // Has to be taken before the change runs, since the review compares this state with the one
    // after it.
    const before = engine.snapshot();
    const { changedIds } = change();
    return reviews.start(before, engine.snapshot(), changedIds, source);
  };
  const setText = (layerId: string, setText: string) => () =>
    engine.editLayers([{ layerId, setText }], { actor: 'agent' });
  return { engine, reviews, heads, write, setText };
}
/**
 * The default content is neither "clipped" nor "hidden", so a screen starts without findings.
 */
const screen = (id: string, content = 'fine') =>
  frame(id, [text(`${id}_t`, { content }), shape(`${id}_s`, { style: { position: 'absolute' } })]);

test('tells of a clipped text, and in the next answer that it is mended', async () => {
  const { audit, rendered } = renderer();
  const { reviews, write, setText, heads } = canvas(documentWith([screen('a'), screen('b')]), audit);
  const first = await write(setText('a_t', 'clipped'));
  expect(first).toMatchObject({ status: 'checked', observations: 1, changed_ids: ['a_t'] });
  expect(first.roots).toMatchObject([{ id: 'a', comparison: 'measured', introduced: ['text-clip:a_t'], resolved: [] }]);
  expect(summarizeAgentRenderWarnings(first.roots.flatMap(({ warnings = [] }) => warnings))).toEqual([
    '[text-clip] Clipped.',
  ]);
  // Frame a is drawn twice, once after the write and once as it was before, because no measurement
  // of it was known yet. Frame b did not change and is not drawn.
  expect(rendered).toEqual(['a', 'a']);

  const second = await write(setText('a_t', 'fits'));
  expect(second.roots).toMatchObject([{ id: 'a', introduced: [], resolved: ['text-clip:a_t'], warnings: [] }]);
  // One more drawing is enough here: the state before this write is the one measured after the
  // first.
  expect(rendered).toHaveLength(3);
  expect(reviews.latest).toBe(second);
  expect(heads.map(({ status }) => status)).toEqual(['checking', 'checked', 'checking', 'checked']);
});

test('tells of a text that a change has pushed out of sight, and not of one that was there before', async () => {
  const { write, setText, engine } = canvas(documentWith([screen('a')]), renderer().audit);
  const { roots } = await write(setText('a_t', 'hidden'));
  expect(roots).toMatchObject([
    { introduced: ['text-clip:a_t'], warnings: [expect.stringContaining('cut off since')] },
  ]);
  // The text is still cut off, but it was so before this write as well, which moves only the
  // shape.
  const next = await write(() => engine.editLayers([{ layerId: 'a_s', move: { x: 1 } }], { actor: 'agent' }));
  expect(next.roots).toMatchObject([{ introduced: [], warnings: [] }]);
});

test('tells what moved, also without being named by the write', async () => {
  const { engine, write } = canvas(documentWith([screen('a')]), renderer().audit);
  const { roots } = await write(() => {
    engine.editLayers([{ layerId: 'a_s', move: { x: 0.5 } }], { actor: 'agent' });
    // The write names the text although the shape moved, so the move is reported as indirect.
    return { changedIds: ['a_t'] };
  });
  expect(roots[0]).toMatchObject({
    change_count: 1,
    changes: [{ id: 'a_s', dx: 0.5, dy: 0, dw: 0, dh: 0, indirect: true }],
  });
});

test('new, hidden and removed frames each have their row', async () => {
  const { audit, rendered } = renderer();
  const { engine, write } = canvas(documentWith([screen('a'), screen('b'), screen('c')]), audit);
  const { roots } = await write(() => {
    engine.deleteLayers(['a'], { actor: 'agent' });
    engine.editLayers([{ layerId: 'b', visible: false }], { actor: 'agent' });
    return engine.createFrame({ id: 'frm_d', name: 'd', x: 0, y: 0, width: 9, height: 9 }, { actor: 'agent' });
  });
  // Frame c did not change and gets no row. Only frm_d is drawn, and just once, as it has no
  // earlier state.
  expect(roots).toMatchObject([
    { id: 'a', status: 'removed' },
    { id: 'b', status: 'hidden' },
    { id: 'frm_d', status: 'checked', comparison: 'new' },
  ]);
  expect(rendered).toEqual(['frm_d']);
});

test('new tokens give every frame its row, but only those that use them are drawn again', async () => {
  const { audit, rendered } = renderer();
  const uses = frame('uses', [shape('s', { style: { fill: 'var(--cv-color-card)' } })]);
  const { engine, write } = canvas(documentWith([uses, screen('a'), screen('b')]), audit);
  // Set outside of write, so no review sees it and brand is still #111 in the state before the
  // reviewed change.
  engine.setTokens({ colors: { card: 'var(--cv-color-brand)', brand: '#111' } }, { actor: 'agent' });
  const set = (brand: string) => () => engine.setTokens({ colors: { brand } }, { actor: 'agent' });
  const { roots } = await write(set('#222'));
  expect(roots.map(({ id, status }) => [id, status])).toEqual(['uses', 'a', 'b'].map((id) => [id, 'checked']));
  // The fill names card, which leads to brand, so the change reaches this frame and both its
  // states are drawn. Frames a and b get their rows without a drawing.
  expect(rendered).toEqual(['uses', 'uses']);
  // The same value again leaves the tokens equal, so no frame has a row.
  expect((await write(set('#222'))).roots).toEqual([]);
});

test('names what the written HTML asked for and the layers lost, and never calls it mended by another write', async () => {
  const { write, setText } = canvas(documentWith([screen('a')]), renderer().audit);
  // The HTML asked for 0.5 and the renderer reports 1, which is told as a lost property.
  const { roots } = await write(setText('a_t', 'x'), { a_t: { opacity: '0.5' } });
  expect(roots[0]?.warnings).toEqual(['[property-loss] a_t changed opacity during conversion. (0.5 -> 1)']);
  expect(roots[0]?.introduced).toEqual(['property-loss:a_t']);
  // This write brings no source styles, so the loss can't be found again. Its absence must not
  // count as mended.
  expect((await write(setText('a_t', 'y'))).roots[0]?.resolved).toEqual([]);
});

test('what could not be checked is tried again, by request or with the next write', async () => {
  const { audit, fail } = renderer();
  const { reviews, write, setText } = canvas(documentWith([screen('a'), screen('b')]), audit);
  fail(new Error('No browser'));
  expect(await write(setText('a_t', 'clipped'))).toMatchObject({
    status: 'pending',
    roots: [{ id: 'a', status: 'pending', reason: 'No browser' }],
  });
  fail();
  const { roots } = await write(setText('b_t', 'x'));
  // The second write touched only b, yet a has a row too, because its check never ended. It is
  // still compared with the state before the first write, so the clipped text counts as
  // introduced.
  expect(roots).toMatchObject([{ id: 'a', introduced: ['text-clip:a_t'] }, { id: 'b' }]);
  fail(new Error('Gone'));
  await write(setText('b_t', 'clipped'));
  fail();
  // No write happens in between, so the revision is the same and the pending review runs once
  // more.
  expect(await reviews.resume()).toMatchObject({
    status: 'checked',
    roots: [{ id: 'b', introduced: ['text-clip:b_t'] }],
  });
});

test('without a renderer it says so', async () => {
  const { write, setText } = canvas(documentWith([screen('a')]));
  const { status, roots } = await write(setText('a_t', 'x'));
  expect([status, roots]).toEqual(['pending', [{ id: 'a', status: 'pending', reason: 'Renderer unavailable' }]]);
});

test('a review that a second write overtakes ends stale and is not announced', async () => {
  const { write, setText, heads } = canvas(documentWith([screen('a')]), renderer().audit);
  // Not awaited: the second write has to raise the revision while this review is still running.
  const first = write(setText('a_t', 'x'));
  const second = write(setText('a_t', 'y'));
  expect([(await first).status, (await second).status]).toEqual(['stale', 'checked']);
  // The first review announces its start at once, but by its end a newer one has taken its place,
  // so only the second tells its result.
  expect(heads.map(({ revision, status }) => [revision, status])).toEqual([
    [1, 'checking'],
    [2, 'checking'],
    [2, 'checked'],
  ]);
});

test('the same defect after three writes is called stalled; a change by the user starts anew', async () => {
  const { reviews, engine, write } = canvas(documentWith([screen('a', 'clipped')]), renderer().audit);
  // Moves the shape and leaves the clipped text alone, so the defect has the same signature each
  // time.
  const nudge = (x: number) => write(() => engine.editLayers([{ layerId: 'a_s', move: { x } }], { actor: 'agent' }));
  await nudge(1);
  await nudge(2);
  expect((await nudge(3)).roots[0]?.stalled).toEqual({ observations: 3, evidence: 'text-clip:a_t' });
  // Empties the counts, so the fourth nudge is a first attempt again and stays below the limit of
  // three.
  reviews.manualChange();
  expect(reviews.latest?.status).toBe('stale');
  expect((await nudge(4)).roots[0]?.stalled).toBeUndefined();
});
