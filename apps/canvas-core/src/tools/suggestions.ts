import { invalidInput } from '../design/checked-arguments';
import { isRecord } from '../document/fields';
import { makeId } from '../document/ids';
import { nowIso } from '../document/new-document';
import type { CanvasSuggestion } from '../mcp/records';
import { type CanvasTool, canvasIdOf } from './tool';
import { okJson } from './tool-result';
import { trimmed } from './write-rules';

/** The newest suggestions take the place of earlier ones. */
export const suggestImprovements: CanvasTool = async (server, { projectDir }, args) => {
  const missing = 'canvas_id and suggestions[] are required.';
  const canvas_id = canvasIdOf(args, missing);
  if (!Array.isArray(args.suggestions)) throw invalidInput(missing);
  await server.getEngine(projectDir, canvas_id);
  const createdAt = nowIso();
  const suggestions = args.suggestions.map((given) => readSuggestion(given, createdAt));
  server.announcements.suggest(projectDir, canvas_id, suggestions);
  return okJson({ canvas_id, count: suggestions.length, suggestions });
};

function readSuggestion(given: unknown, createdAt: string): CanvasSuggestion {
  const { title, target_id, reason, action } = isRecord(given) ? given : {};
  const [heading, words] = [trimmed(title), trimmed(reason)];
  if (!heading || !words) throw invalidInput('Each suggestion requires title and reason.');
  const [targetId, step] = [trimmed(target_id), trimmed(action)];
  return {
    id: makeId('op'),
    title: heading,
    ...(targetId && { targetId }),
    reason: words,
    ...(step && { action: step }),
    createdAt,
  };
}
