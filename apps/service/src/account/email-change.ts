/*
 * Changes an account's email address through two links opened in turn. The signed-in route stores
 * a pending change and mails a link to the old address. Opening that link marks the change
 * approved and mails a fresh link to the new address; opening the second one writes the address
 * into the account and removes the pending change. Both links lead to the same route, and
 * `approved` tells which step it is. Only digests of the links are stored.
 */
import { json, Refusal, type Routes, type SignedInRoutes } from '../http/answer';
import { readJson } from '../http/request-body';
import { isWithin, type Stored } from '../store';
import { type AccountRecords, findAccount, readEmail } from './account-records';
import type { SendMail } from './mail';
import { html, page } from './page';
import { digestOf, newSecret } from './secrets';

/**
 * Counted from the request and not renewed on approval: if the first link is opened after 20
 * hours, 4 are left for the second.
 */
const LIFE_MS = 24 * 3_600_000;

export interface EmailChangeOptions {
  records: Stored<AccountRecords>;
  sendMail: SendMail;
  /** Address of the page that the links open. */
  page: string;
  now: () => number;
}

/** The address changes once a link sent to the old one and then a link sent to the new one were opened. */
export function emailChangeRoutes({ records, sendMail, page: address, now }: EmailChangeOptions): {
  open: Routes;
  signedIn: SignedInRoutes;
} {
  const isTaken = ({ accounts }: AccountRecords, email: string) => accounts.some((entry) => entry.email === email);

  return {
    signedIn: {
      'POST /api/auth/change-email': async ({ account, request }) => {
        const email = readEmail((await readJson(request)).newEmail);
        if (!email) throw new Refusal(400, 'Enter an email address.', 'INVALID_EMAIL');
        // Whether somebody else has the address is not told.
        if (isTaken(records.value, email)) return json({ status: true });
        const link = newSecret();
        const old = await records.change((draft) => {
          // An account has one pending change at most, so a new request makes the links of the
          // previous one useless.
          draft.emailChanges = draft.emailChanges.filter((entry) => entry.account !== account);
          draft.emailChanges.push({ account, email, approved: false, linkHash: digestOf(link), createdAt: now() });
          return findAccount(draft, account).email;
        });
        await sendMail({
          to: old,
          subject: 'Approve your new email address',
          text: `Open this link to change the address of your Varnok account to ${email}:\n${address}?link=${link}`,
        });
        return json({ status: true });
      },
    },
    open: {
      'GET /change-email': async ({ url }) => {
        const opened = digestOf(url.searchParams.get('link') ?? '');
        // Made before it is known whether it is needed; only the first step stores its digest and
        // mails it.
        const link = newSecret();
        const change = await records.change((draft) => {
          const found = draft.emailChanges.find(({ linkHash }) => linkHash === opened);
          // The address is checked again, as another account may have taken it since the request.
          // All three cases end in the same 404 page.
          if (!found || !isWithin(LIFE_MS, found.createdAt, now()) || isTaken(draft, found.email)) return undefined;
          const { account, email, approved } = found;
          if (approved) {
            findAccount(draft, account).email = email;
            draft.emailChanges = draft.emailChanges.filter((entry) => entry !== found);
          } else {
            found.approved = true;
            // The link to the old address stops working here, so opening it twice can't complete
            // the change; that takes the mail sent to the new address.
            found.linkHash = digestOf(link);
          }
          return { email, done: approved };
        });
        if (!change) {
          return page('This link has expired', html`<p>Change your email address in Varnok again.</p>`, 404);
        }
        const { email, done } = change;
        if (done) return page('Email address changed', html`<p>Your Varnok account now uses ${email}.</p>`);
        await sendMail({
          to: email,
          subject: 'Verify your email address',
          text: `Open this link to use this address for your Varnok account:\n${address}?link=${link}`,
        });
        return page('Change approved', html`<p>Now open the link that was sent to ${email}.</p>`);
      },
    },
  };
}
