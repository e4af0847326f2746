import { sentence } from '@varnok/common/sentence';
import { runDesktopHost } from './desktop-host';

const [command] = process.argv.slice(2);
if (command === 'desktop-host') {
  runDesktopHost(import.meta.dirname).catch((error: unknown) => {
    // The last line is what the desktop shows.
    console.error(sentence(error));
    process.exit(1);
  });
} else {
  console.error('Usage: varnok desktop-host');
  process.exit(2);
}
