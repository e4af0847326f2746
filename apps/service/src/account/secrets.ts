import { createHash, randomBytes } from 'node:crypto';

/** A token that can't be guessed. */
export const newSecret = (): string => randomBytes(32).toString('base64url');

/** What is stored of a token. It needs no salt: the token itself is random. */
export const digestOf = (secret: string): string => createHash('sha256').update(secret).digest('base64url');
