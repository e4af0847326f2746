import { fileURLToPath } from 'node:url';

const at = (folder) => fileURLToPath(new URL(folder, import.meta.url));

/** The names under which folders import each other; `tsconfig.json` has the same list. */
export const aliases = [
  { find: /^@varnok\/(desktop|canvas-core|code-cli|common|core|service)\//, replacement: `${at('../apps')}/$1/src/` },
  { find: /^@varnok\/(shell|code|canvas|chat|create)\//, replacement: `${at('../ui')}/$1/` },
];
