import { join } from 'node:path';
import { giveUp } from '@varnok/common/sentence';
import { defaultUserData } from '@varnok/common/user-data';
import { takePlace } from './place';
import { openService, type Seed } from './service';

/** Tells whoever started this program where the service is; the terminal when nobody waits for it. */
const report = (origin: string) => (process.send ? process.send({ origin }) : console.log(origin));

if (process.send) {
  // Ends with the application, not with the key press that ends it: until then it is still needed.
  process.on('disconnect', () => process.exit());
  process.on('SIGINT', () => {});
}

try {
  const folder = join(process.env.VARNOK_USER_DATA || defaultUserData(), 'service');
  /** An account that is there from the start, as JSON. */
  const seed: Seed | undefined = process.env.VARNOK_SERVICE_SEED && JSON.parse(process.env.VARNOK_SERVICE_SEED);

  const updateVersion = process.env.VARNOK_SERVICE_UPDATE || undefined;
  const open = async (origin: string) => (await openService({ folder, origin, seed, updateVersion })).listener;
  report(await takePlace(folder, open, report));
} catch (error) {
  giveUp(error);
}
