import type { Login } from '../application-host';
import type { TabPage } from './tab-page';
import { siteOf, type ViewWidgets } from './view-widgets';

interface Asking {
  page: TabPage;
  widgets: ViewWidgets;
}

/** What every browser asks its user: who they are, and whether a form shall be sent again. */
export interface BrowserQuestions {
  /** The user has answered already, in the address. */
  typed(address: string, login: Login | undefined): void;
  /** Nothing when the user doesn't say. */
  logIn(to: Asking, site: string): Promise<Login | undefined>;
  reload(to: Asking, ignoreCache?: boolean): Promise<void>;
  /** For an agent, who can't answer. */
  unasked<T>(act: () => Promise<T>): Promise<T>;
}

export function browserQuestions(): BrowserQuestions {
  /** Once: a site that asks again wants another password. */
  let typedLogin: { site: string; login: Login } | undefined;
  /** What agents do with the page at the moment. */
  let unasked = 0;
  return {
    typed(address, login) {
      typedLogin = login && { site: new URL(address).origin, login };
    },
    async logIn({ page, widgets }, site) {
      const typed = typedLogin;
      typedLogin = undefined;
      if (typed?.site === site) return typed.login;
      if (unasked > 0) return undefined;
      // One that is still open is about a page that the user has given up.
      widgets.drop();
      // The user may stop it instead.
      const stop = page.change.on((change) => change === 'loaded' && widgets.drop());
      const answer = await widgets.ask({ type: 'login', site: siteOf(site), message: '', text: '' });
      stop();
      const [username = '', password = ''] = answer?.texts ?? [];
      return answer?.accept ? { username, password } : undefined;
    },
    async reload({ page, widgets }, ignoreCache) {
      if (page.sendsForm && unasked === 0) {
        const answer = await widgets.ask({ type: 'resend', site: siteOf(page.url), message: '', text: '' });
        if (!answer?.accept) return;
      }
      page.reload(ignoreCache);
    },
    async unasked(act) {
      unasked += 1;
      try {
        return await act();
      } finally {
        unasked -= 1;
      }
    },
  };
}
