import { invalidInput } from '../design/checked-arguments';
import { readTokens } from './arguments/tokens';
import { checkCss } from './checked-css';
import { confirmWrite } from './confirm-write';
import type { CanvasTool } from './tool';
import { okJson } from './tool-result';
import { canvasOfWrite, findFreeX, numberOf, targetPage, textArgument, writeMeta } from './write-rules';

export const createFrame: CanvasTool = async (server, call, args) => {
  const { name, width, height } = args;
  const tokens = readTokens(args.tokens);
  if (typeof name !== 'string' || !name.trim()) throw invalidInput('name is required.');
  if (typeof width !== 'number' || typeof height !== 'number') {
    throw invalidInput('width and height must be numbers.');
  }
  const background = textArgument(args.background);
  if (background) await checkCss(server, [['background', background]]);
  const engine = await canvasOfWrite(server, call, args, { takesActive: false, fallbackName: name.trim() });
  const pageId = targetPage(engine.snapshot(), args.page_id).id;
  const { doc: before, x } = await findFreeX(server, call, engine, pageId, numberOf(args.x));
  const meta = writeMeta(call, args);
  call.signal?.throwIfAborted();
  const result = engine.createFrame(
    {
      pageId,
      name,
      x,
      y: numberOf(args.y) ?? 0,
      width,
      height,
      background,
      direction: textArgument(args.direction),
      ...(tokens && { tokens }),
    },
    {
      ...meta,
      baseRevision: meta.baseRevision ?? before.revision,
      // A repeated call is the same request, wherever its frame would be placed now.
      creationIntent: { ...args, page_id: pageId },
    },
  );
  const { doc, fields } = await confirmWrite(server, call, engine, { before, result });
  const { frame } = result.data;
  return okJson({
    canvas_id: doc.id,
    frame_id: frame.id,
    ...fields,
    frame_revision: frame.revision,
    frame,
    replayed: result.replayed,
  });
};
