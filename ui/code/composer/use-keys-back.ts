import { useLayoutEffect, useRef } from 'react';

/**
 * For an element whose buttons go away when they are pressed, or by themselves: whoever
 * had the keyboard on one of them goes on writing. `write` brings the composer under it.
 */
export function useKeysBack(write: () => void) {
  const hasKeys = useRef(false);
  useLayoutEffect(() => {
    // React tells no blur of what is gone. What fades out is only disabled.
    if (!hasKeys.current || !document.activeElement?.matches('body, :disabled')) return;
    hasKeys.current = false;
    write();
  });
  return {
    onFocus() {
      hasKeys.current = true;
    },
    onBlur() {
      hasKeys.current = false;
    },
  };
}
