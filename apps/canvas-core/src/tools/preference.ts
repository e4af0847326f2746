import type { CanvasTool } from './tool';
import { okJson } from './tool-result';

export const preference: CanvasTool = async (server, call, args) => {
  const preferences = await server.changePreference(call.projectDir, args);
  return okJson({ action: args.action, scope: args.scope, preferences });
};
