import { invalidInput } from '../design/checked-arguments';
import { renderSketches } from '../design/sketches';
import { confirmWrite } from './confirm-write';
import { type CanvasTool, canvasIdOf } from './tool';
import { okJson } from './tool-result';

export const sketches: CanvasTool = async (server, { projectDir }, args) => {
  const runtime = server.mustRender();
  const { canvas_id: canvasId } = args;
  if (canvasId !== undefined && typeof canvasId !== 'string') throw invalidInput('Invalid canvas_id.');
  const engine = canvasId === undefined ? undefined : await server.getEngine(projectDir, canvasId);
  const { images, report } = await renderSketches(args, runtime, projectDir, engine);
  const result = okJson(report, images);
  // Its rows say why each one failed.
  return images.length > 0 ? result : { ...result, isError: true };
};

export const variants: CanvasTool = async (server, call, args) => {
  const canvasId = canvasIdOf(args);
  server.mustRender();
  const engine = await server.getEngine(call.projectDir, canvasId);
  const report = await server.variantsOf(engine, call.projectDir).execute(
    args,
    call.turnId,
    async (before, result, source, compileWarnings) => {
      const { fields } = await confirmWrite(server, call, engine, { before, result, source, compileWarnings });
      return fields;
    },
    call.agentId,
    call.signal,
  );
  return okJson(report);
};
