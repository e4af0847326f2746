/** Completes when fonts and pictures are there. One that can't be read is passed over. */
async function drawn(): Promise<void> {
  // Fonts are asked for by the layout.
  document.body.getBoundingClientRect();
  await document.fonts.ready;
  await Promise.all([...document.images].map((image) => image.decode().catch(() => undefined)));
}

/** The script's value. */
export default drawn();
