/** A transparent document for a window over the desktop, everything inline. */
export const overlayPage = (style: string, script: string, body = ''): string => `<!doctype html><meta charset="utf-8">
<style>html, body { height: 100%; margin: 0; overflow: hidden; background: none; } ${style}</style>
${body}<script>${script}</script>`;
