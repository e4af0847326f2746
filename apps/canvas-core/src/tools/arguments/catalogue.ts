import { drawingTools } from './drawing-schemas';
import { readingTools } from './reading-schemas';
import { CANVAS_TOOL_NAMES, type CanvasToolName, type ToolText } from './shared-schemas';

const texts: Readonly<Record<CanvasToolName, ToolText>> = { ...readingTools, ...drawingTools };

/** Everything that agents are told of the tools. */
export const CANVAS_MCP_TOOLS = CANVAS_TOOL_NAMES.map((name) => ({ name, ...texts[name] }));
