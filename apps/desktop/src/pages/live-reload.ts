import { watch } from 'node:fs';

const BUILD_SETTLES_MS = 200;

/** Calls back when the interface was built anew; for development. */
export function reloadWhenBuilt(page: string, reload: () => void): void {
  let timer: NodeJS.Timeout | undefined;
  watch(page, () => {
    clearTimeout(timer);
    timer = setTimeout(reload, BUILD_SETTLES_MS);
  });
}
