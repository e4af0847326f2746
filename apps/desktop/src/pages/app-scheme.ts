import { backgroundPresets } from '../shared/code-appearance';
import { notFound } from './interface-files';

export interface AppSchemeOptions {
  /** Origin of the interface. */
  appOrigin: string;
  api(request: Request, url: URL): Promise<Response>;
  localFile(request: Request, path: string | null): Promise<Response>;
  codeBackground(request: Request, id: string | null): Promise<Response>;
  appLogo(request: Request, id: string | null): Promise<Response>;
  /** Videos that came with the interface, in parts where a player asks for them. */
  video(request: Request, pathname: string): Promise<Response>;
  interfaceFile(pathname: string): Promise<Response>;
}

const VIDEOS: ReadonlySet<string> = new Set([
  '/sign-in/silhouette.mp4',
  ...backgroundPresets.flatMap((preset) => preset.video ?? []),
]);

/** A picture or page among these answers could otherwise run scripts in the interface's name. */
export const NO_SCRIPTS = "sandbox; default-src 'none'; style-src 'unsafe-inline'";

/** Answers every request of the interface's origin. */
export function createAppHandler(options: AppSchemeOptions): (request: Request) => Promise<Response> {
  const answerContent = contentRoutes(options);
  return async (request) => {
    const url = new URL(request.url);
    if (url.origin !== options.appOrigin) return notFound();
    const content = answerContent(url);
    if (content) {
      if (isStranger(request, options.appOrigin)) return new Response(null, { status: 403 });
      return withoutScripts(await content(request));
    }
    if (VIDEOS.has(url.pathname)) return options.video(request, url.pathname);
    return options.interfaceFile(url.pathname);
  };
}

type Answer = (request: Request) => Promise<Response>;

/** What belongs to the user: the account's data and files of this computer. */
function contentRoutes(options: AppSchemeOptions): (url: URL) => Answer | undefined {
  return (url) => {
    const { pathname, searchParams } = url;
    if (pathname.startsWith('/api/')) return (request) => options.api(request, url);
    if (pathname === '/local-file') return (request) => options.localFile(request, searchParams.get('path'));
    if (pathname === '/code-background') return (request) => options.codeBackground(request, searchParams.get('id'));
    if (pathname === '/code-app-logo') return (request) => options.appLogo(request, searchParams.get('id'));
    return undefined;
  };
}

/** Pictures and scripts of another site come without `Origin`; the browser then tells by the fetch metadata. */
function isStranger(request: Request, appOrigin: string): boolean {
  const origin = request.headers.get('origin');
  const site = request.headers.get('sec-fetch-site');
  return (origin !== null && origin !== appOrigin) || site === 'cross-site' || site === 'same-site';
}

function withoutScripts(answer: Response): Response {
  const headers = new Headers(answer.headers);
  headers.set('content-security-policy', NO_SCRIPTS);
  return new Response(answer.body, { status: answer.status, headers });
}
