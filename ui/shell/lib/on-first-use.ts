/**
 * Makes something when it is first asked for. Formatters of dates and numbers belong here:
 * each makes the browser load its words of a language, at a start several frames long.
 */
export function onFirstUse<T extends object>(make: () => T): () => T {
  let made: T | undefined;
  return () => {
    made ??= make();
    return made;
  };
}
