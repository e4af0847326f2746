import type { Session } from './devtools-pipe';

/** Runs an expression in the page, waits for its value and fails as the script does. */
export async function evaluate(
  page: Session,
  expression: string,
  where: { contextId?: number; userGesture?: boolean } = {},
): Promise<unknown> {
  const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
    ...where,
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}
