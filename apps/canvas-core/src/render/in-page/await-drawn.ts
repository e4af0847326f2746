/** Completes when fonts and pictures are there. One that can't be read is passed over. */
export default async function awaitDrawn(): Promise<void> {
  // Fonts are asked for by the layout.
  document.body.getBoundingClientRect();
  await document.fonts.ready;
  await Promise.all([...document.images].map((image) => image.decode().catch(() => undefined)));
}
