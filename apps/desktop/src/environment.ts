import { dirname, join } from 'node:path';
import { version as builtVersion } from '../../../package.json';
import { SERVICE_ORIGIN } from './shared/service-records';
import { findInstallation } from './updates/installation';

/** The scheme of deep links. */
export const SCHEME = 'varnok';
/** Its pages, whose links the window hands to the system browser. */
export const WEB_DOMAIN = 'varnok.app';

const ACCOUNT = 'https://varnok.app';
const FIRST_UPDATE_CHECK_MS = 20_000;

export interface Environment {
  /** Decides what exists only there; paths stay those of the real system. */
  platform: NodeJS.Platform;
  /** False for a build that was not installed; only those read the switches of `development`. */
  packaged: boolean;
  version: string;
  /** The application's own folder, which an update replaces. */
  folder: string;
  resources: string;
  /** The built interface. */
  page: string;
  /** Where `/api/` requests go. */
  apiOrigin: string;
  /** The only origin whose sign-in page is opened. */
  accountOrigin: string;
  /** The site that shows HTML and SVG files in a frame of its own. */
  previewOrigin?: string;
  /** Gives the logos of connected apps. */
  logoOrigin?: string;
  /** File that notes each start of the process. */
  trace?: string;
  updateFeed?: string;
  updateDelay: number;
  development: DevelopmentSwitches;
}

/** Set for tests and while developing; an installed application never reads them. */
export interface DevelopmentSwitches {
  headless?: boolean;
  userData?: string;
  devToolsPort?: number;
  /** Loads the page again when its files were built anew. */
  liveReload?: boolean;
  /** Bearer token in place of the account's. */
  token?: string;
  /** Files that take the addresses and notices which would otherwise be shown. */
  browserLog?: string;
  notifyLog?: string;
  updateTest?: boolean;
  appshotTest?: boolean;
}

type Variables = Readonly<Record<string, string | undefined>>;

/** What the process was started with; `programs` is the folder of the running program. */
export function readEnvironment(programs: string, variables: Variables = process.env): Environment {
  const installation = findInstallation(programs);
  const folder = installation?.folder ?? dirname(programs);
  return {
    platform: process.platform,
    packaged: installation !== undefined,
    version: installation?.version ?? builtVersion,
    folder,
    resources: installation?.resources ?? join(folder, 'resources'),
    page: join(folder, 'page'),
    apiOrigin: originOf('VARNOK_DESKTOP_API', variables) ?? SERVICE_ORIGIN,
    accountOrigin: originOf('VARNOK_ACCOUNT_URL', variables) ?? ACCOUNT,
    previewOrigin: originOf('VARNOK_PREVIEW_URL', variables),
    logoOrigin: originOf('VARNOK_LOGO_URL', variables),
    trace: variables.VARNOK_PHASE0_TRACE || undefined,
    updateFeed: variables.VARNOK_DESKTOP_FEED || undefined,
    updateDelay: Number(variables.VARNOK_DESKTOP_UPDATE_DELAY_MS) || FIRST_UPDATE_CHECK_MS,
    development: installation ? {} : developmentSwitches(variables),
  };
}

function developmentSwitches(variables: Variables): DevelopmentSwitches {
  return {
    headless: variables.VARNOK_HEADLESS === '1',
    userData: variables.VARNOK_USER_DATA || undefined,
    devToolsPort: Number(variables.VARNOK_DEVTOOLS_PORT) || undefined,
    liveReload: variables.VARNOK_LIVE_RELOAD === '1',
    token: variables.VARNOK_DESKTOP_TOKEN || undefined,
    browserLog: variables.VARNOK_DESKTOP_BROWSER_LOG || undefined,
    notifyLog: variables.VARNOK_DESKTOP_NOTIFY_LOG || undefined,
    updateTest: variables.VARNOK_DESKTOP_UPDATE_TEST === '1',
    appshotTest: variables.VARNOK_DESKTOP_APPSHOT_TEST === '1',
  };
}

/** Path and query of the address don't count. */
function originOf(name: string, variables: Variables): string | undefined {
  const value = variables[name];
  if (!value) return undefined;
  const origin = URL.canParse(value) ? new URL(value).origin : 'null';
  if (origin === 'null') throw new Error(`${name} must be a web address such as https://example.com`);
  return origin;
}
