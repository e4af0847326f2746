import type { Session } from '../chromium/devtools-pipe';

/** The picture at a place of the page, as PNG in base64. */
export async function imageAt(page: Session, x: number, y: number): Promise<string> {
  await page.send('DOM.enable');
  const { backendNodeId, frameId } = await page.send('DOM.getNodeForLocation', { x: Math.round(x), y: Math.round(y) });
  const { object } = await page.send('DOM.resolveNode', { backendNodeId });
  const { result } = await page.send('Runtime.callFunctionOn', {
    objectId: object.objectId,
    functionDeclaration: 'function () { return this.currentSrc }',
    returnByValue: true,
  });
  const url: unknown = result.value;
  if (typeof url !== 'string' || url === '') throw new Error('There is no image here');
  // As the page has loaded it: asking its site again might bring another, or none.
  const { content, base64Encoded } = await page.send('Page.getResourceContent', { frameId, url });
  const { default: sharp } = await import('sharp');
  const png = await sharp(Buffer.from(content, base64Encoded ? 'base64' : 'utf8'))
    .png()
    .toBuffer();
  return png.toString('base64');
}
