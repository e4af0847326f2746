/** Chromium refuses to run as root with its sandbox, as in containers. */
export function sandboxFlags(): string[] {
  return process.getuid?.() === 0 ? ['--no-sandbox'] : [];
}
