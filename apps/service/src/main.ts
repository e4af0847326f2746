import { join } from 'node:path';
import { giveUp } from '@varnok/common/sentence';
import { defaultUserData } from '@varnok/common/user-data';
import { keepPort, keptOrigin } from './kept-ports';
import { takePlace } from './place';
import { openPreviewSite } from './preview/preview-site';
import { openService, type Seed, type Service } from './service';

let service: Service | undefined;
/** What is being written keeps its words. */
const end = () => {
  service?.close();
  process.exit();
};
process.on('SIGTERM', end);
if (process.send) {
  // Ends with the application, not with the key press that ends it: until then it is still needed.
  process.on('disconnect', end);
  process.on('SIGINT', () => {});
}

try {
  const folder = join(process.env.VARNOK_USER_DATA || defaultUserData(), 'service');
  /** An account that is there from the start, as JSON. */
  const seed: Seed | undefined = process.env.VARNOK_SERVICE_SEED && JSON.parse(process.env.VARNOK_SERVICE_SEED);

  const updateVersion = process.env.VARNOK_SERVICE_UPDATE || undefined;
  const weeklyRequests = Number(process.env.VARNOK_WEEKLY_REQUESTS) || undefined;
  const programs = import.meta.dirname;
  const open = async (origin: string) => {
    service = await openService({ folder, origin, seed, updateVersion, weeklyRequests, programs });
    return service.listener;
  };
  const preview = await openPreviewSite(join(folder, 'preview-port'), keptOrigin('preview'));
  keepPort('preview', preview);
  /** Tells whoever started this program where the service is; the terminal when nobody waits for it. */
  const report = (origin: string) =>
    process.send
      ? // Who started it may be gone already: a second start of the application ends at once.
        process.send({ origin, preview: preview.origin }, undefined, undefined, (error) => error && end())
      : console.log(origin);
  const place = await takePlace(folder, open, report, keptOrigin('service'));
  keepPort('service', place);
  report(place.origin);
} catch (error) {
  giveUp(error);
}
