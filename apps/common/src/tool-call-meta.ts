/** Names under which a tool call tells an MCP server of the product whom it works for. */
export const SESSION_META = 'varnok.app/session';
/** The assistant message that makes the call; the canvas groups its writes by it. */
export const MESSAGE_META = 'varnok.app/message';
