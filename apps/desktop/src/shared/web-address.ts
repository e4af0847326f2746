const MOST_CHARACTERS = 4096;

const SCHEME = /^(?:https?|file):/i;
const LOCAL = /^(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?(?:\/|$)/i;
const DOMAIN = /^[\p{L}\p{M}\p{N}-]+(?:\.[\p{L}\p{M}\p{N}-]+)+(?::\d+)?(?:\/|$)/u;

/** The address that a typed text means, if it means one: "localhost:3000" as well as whole addresses. */
export function normalizeAddress(input: string): string | undefined {
  const typed = input.trim();
  if (typed === '' || typed.length > MOST_CHARACTERS || /\s/.test(typed)) return undefined;
  if (SCHEME.test(typed)) return canonical(typed);
  if (LOCAL.test(typed)) return canonical(`http://${typed}`);
  return DOMAIN.test(typed) ? canonical(`https://${typed}`) : undefined;
}

function canonical(url: string): string | undefined {
  return URL.canParse(url) ? new URL(url).href : undefined;
}

export interface SplitAddress {
  address: string;
  login?: { username: string; password: string };
}

/** Takes name and password out of a whole address, so that nobody sees or keeps them. */
export function splitLogin(url: string): SplitAddress {
  const parsed = isHttpUrl(url) && URL.canParse(url) ? new URL(url) : undefined;
  if (!parsed?.username && !parsed?.password) return { address: url };
  const login = { username: decoded(parsed.username), password: decoded(parsed.password) };
  parsed.username = parsed.password = '';
  return { address: parsed.href, login };
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

export function isHttpUrl(text: string): boolean {
  return /^https?:\/\//i.test(text);
}
