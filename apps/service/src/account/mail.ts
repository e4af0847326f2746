import { appendFile } from 'node:fs/promises';
import type { Store } from '../store';

export interface Mail {
  to: string;
  subject: string;
  text: string;
}
export type SendMail = (mail: Mail) => Promise<void>;

/** Stands in for a mail server: mails are written to a file, and the terminal tells where it lies. */
export function createMailFile(store: Store): SendMail {
  const file = store.path('mail.log');
  return async ({ to, subject, text }) => {
    await appendFile(file, `${new Date().toISOString()}\nTo: ${to}\nSubject: ${subject}\n\n${text}\n\n`, {
      mode: 0o600,
    });
    console.log(`Varnok wrote an e-mail to ${to}. Read it in ${file}`);
  };
}
