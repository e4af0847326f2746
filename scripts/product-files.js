/** The modules in which the products begin, by their addresses. */
const STARTS = { '/chat': 'ui/chat/chat-screen.tsx', '/code': 'ui/code/code-app.tsx' };

/** Lists what each product loads first, so that the page can name it before any script has run. */
export function productFiles() {
  return {
    name: 'product-files',
    apply: 'build',
    enforce: 'post',
    generateBundle(_, bundle) {
      const chunks = Object.values(bundle).filter(({ type }) => type === 'chunk');
      const entry = chunks.find(({ name, isEntry }) => isEntry && name === 'index');
      const filesOf = (first, seen = new Set()) => {
        const chunk = bundle[first];
        if (chunk?.type !== 'chunk' || seen.has(first)) return seen;
        seen.add(first);
        for (const next of chunk.imports) filesOf(next, seen);
        return seen;
      };
      const known = entry ? filesOf(entry.fileName) : new Set();
      const products = Object.entries(STARTS).map(([address, module]) => {
        const start = chunks.find(({ facadeModuleId }) => facadeModuleId?.replaceAll('\\', '/').endsWith(module));
        const scripts = start ? [...filesOf(start.fileName)].filter((file) => !known.has(file)) : [];
        const styles = scripts.flatMap((file) => [...(bundle[file].viteMetadata?.importedCss ?? [])]);
        return [address, [...scripts, ...styles]];
      });
      this.emitFile({ type: 'asset', fileName: 'products.json', source: JSON.stringify(Object.fromEntries(products)) });
    },
  };
}
