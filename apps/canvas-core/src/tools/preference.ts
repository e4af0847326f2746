import { okJson } from '../mcp/tool-result';
import type { CanvasTool } from './tool';

export const preference: CanvasTool = async (server, call, args) => {
  const preferences = await server.changePreference(call.projectDir, args);
  return okJson({ action: args.action, scope: args.scope, preferences });
};
