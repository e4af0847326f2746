import { createHash, randomBytes } from 'node:crypto';
import * as v from 'valibot';

/*
 * Signing in to a server that protects its tools with OAuth 2.1: finding out where,
 * registering this application, and trading codes for tokens. Everything here is
 * questions and answers; nothing is kept.
 */

const ASK_MS = 15_000;
const MAX_REDIRECTS = 5;

/* Some answer null for what they leave out, and numbers as texts. */
const perhapsText = v.nullish(v.string());
const perhapsTexts = v.nullish(v.array(v.string()));
const perhapsNumber = v.nullish(v.pipe(v.union([v.number(), v.string()]), v.transform(Number)));

const resourceAnswer = v.object({
  authorization_servers: perhapsTexts,
  scopes_supported: perhapsTexts,
});
const serverAnswer = v.object({
  issuer: perhapsText,
  authorization_endpoint: v.string(),
  token_endpoint: v.string(),
  registration_endpoint: perhapsText,
});
const clientAnswer = v.object({ client_id: v.string(), client_secret: perhapsText });
const tokenAnswer = v.object({
  access_token: v.string(),
  refresh_token: perhapsText,
  expires_in: perhapsNumber,
});

/** Where a server lets people sign in. */
export interface Authority {
  authorize: string;
  token: string;
  register?: string;
  scope?: string;
}
/** This application, as the authority knows it. */
export interface OAuthClient {
  id: string;
  secret?: string;
}
export interface Tokens {
  access: string;
  refresh?: string;
  /** Milliseconds since the epoch. */
  expires?: number;
}

/** Undefined when the server doesn't say where to sign in, "unreached" when nobody answered. */
export async function findAuthority(server: string, challenge: string): Promise<Authority | 'unreached' | undefined> {
  const { origin, pathname } = new URL(server);
  // A server elsewhere must not send requests to programs of this computer through us.
  const isSafe = (address: string) => isEncrypted(address) || (isLocal(server) && isLocal(address));
  const named = /resource_metadata="([^"]+)"/i.exec(challenge)?.[1];
  const path = pathname === '/' ? '' : pathname;
  const resource = await firstJson(
    resourceAnswer,
    [
      ...(named && URL.canParse(named, server) ? [new URL(named, server).href] : []),
      `${origin}/.well-known/oauth-protected-resource${path}`,
      `${origin}/.well-known/oauth-protected-resource`,
    ],
    isSafe,
  );
  const known = resource === 'unreached' ? undefined : resource;
  const [place = origin] = known?.authorization_servers ?? [];
  if (!URL.canParse(place)) return undefined;
  const issuer = new URL(place);
  const below = issuer.pathname === '/' ? '' : issuer.pathname.replace(/\/$/, '');
  const found = await firstJson(
    serverAnswer,
    [
      `${issuer.origin}/.well-known/oauth-authorization-server${below}`,
      `${issuer.origin}/.well-known/openid-configuration${below}`,
      `${issuer.origin}${below}/.well-known/openid-configuration`,
    ],
    isSafe,
  );
  if (found === 'unreached') return found;
  if (!found || ![found.authorization_endpoint, found.token_endpoint].every(isSafe)) return undefined;
  const scope = /scope="([^"]+)"/i.exec(challenge)?.[1] ?? known?.scopes_supported?.join(' ');
  return {
    authorize: found.authorization_endpoint,
    token: found.token_endpoint,
    ...(found.registration_endpoint && isSafe(found.registration_endpoint)
      ? { register: found.registration_endpoint }
      : {}),
    ...(scope ? { scope } : {}),
  };
}

/** Passwords and tokens go over encrypted connections, or stay on this computer. */
const isEncrypted = (address: string) => URL.canParse(address) && new URL(address).protocol === 'https:';
const isLocal = (address: string) =>
  URL.canParse(address) && /^(127\.0\.0\.1|localhost|\[::1\])$/.test(new URL(address).hostname);

async function firstJson<Answer extends v.GenericSchema>(
  answer: Answer,
  addresses: readonly string[],
  isSafe: (address: string) => boolean,
): Promise<v.InferOutput<Answer> | 'unreached' | undefined> {
  let reached = false;
  for (const address of addresses) {
    const value = await askForJson(address, isSafe).then(
      (found) => {
        reached = true;
        return found;
      },
      () => undefined,
    );
    const read = v.safeParse(answer, value);
    if (read.success) return read.output;
  }
  return reached ? undefined : 'unreached';
}

/** Goes where the answers lead, as long as that is safe too. Fails only when nobody answers. */
async function askForJson(address: string, isSafe: (address: string) => boolean): Promise<unknown> {
  const signal = AbortSignal.timeout(ASK_MS);
  for (let count = 0; count <= MAX_REDIRECTS && isSafe(address); count++) {
    const response = await fetch(address, { headers: { accept: 'application/json' }, redirect: 'manual', signal });
    if (response.ok) return response.json().catch(() => undefined);
    const next = response.headers.get('location');
    await response.body?.cancel();
    if (response.status < 300 || response.status >= 400 || !next) return undefined;
    address = new URL(next, address).href;
  }
  return undefined;
}

export async function registerClient(address: string, redirect: string): Promise<OAuthClient> {
  const response = await fetch(address, {
    method: 'POST',
    redirect: 'error',
    headers: { 'content-type': 'application/json', accept: 'application/json' },
    signal: AbortSignal.timeout(ASK_MS),
    body: JSON.stringify({
      client_name: 'Varnok',
      redirect_uris: [redirect],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    }),
  });
  const read = v.safeParse(clientAnswer, await response.json().catch(() => undefined));
  if (!response.ok || !read.success) throw new Error('The server did not accept Varnok as an application.');
  const { client_id: id, client_secret: secret } = read.output;
  return { id, ...(secret ? { secret } : {}) };
}

/** One attempt: the address to sign in at, and what proves that the answer belongs to it. */
export interface Attempt {
  url: string;
  state: string;
  verifier: string;
}

export function beginAttempt(
  { authorize, scope }: Authority,
  { id }: OAuthClient,
  redirect: string,
  resource: string,
): Attempt {
  const [state, verifier] = [randomBytes(24).toString('base64url'), randomBytes(48).toString('base64url')];
  const url = new URL(authorize);
  const values = {
    response_type: 'code',
    client_id: id,
    redirect_uri: redirect,
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    resource,
    ...(scope ? { scope } : {}),
  };
  for (const [name, value] of Object.entries(values)) url.searchParams.set(name, value);
  return { url: url.href, state, verifier };
}

/** Trades a code or a refresh token for tokens; undefined when the authority refuses it. */
export async function askForTokens(
  address: string,
  { id, secret }: OAuthClient,
  values: Readonly<Record<string, string>>,
): Promise<Tokens | undefined> {
  const response = await fetch(address, {
    method: 'POST',
    redirect: 'error',
    headers: { accept: 'application/json' },
    signal: AbortSignal.timeout(ASK_MS),
    body: new URLSearchParams({ ...values, client_id: id, ...(secret ? { client_secret: secret } : {}) }),
  });
  // Being busy refuses nothing: what is refused has to be forgotten.
  const isBusy = response.status === 429 || response.status >= 500;
  if (isBusy) throw new Error('The sign-in service has a problem. Try again later.');
  const read = v.safeParse(tokenAnswer, await response.json().catch(() => undefined));
  if (!response.ok || !read.success) return undefined;
  const { access_token: access, refresh_token: refresh, expires_in: seconds } = read.output;
  return {
    access,
    ...(refresh ? { refresh } : {}),
    ...(seconds ? { expires: Date.now() + seconds * 1000 } : {}),
  };
}
