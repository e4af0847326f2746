import { createDocumentReader } from '@varnok/common/document-reader';
import { sentence } from '@varnok/common/sentence';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { isDamage, openDatabase } from '../database';
import { type Engines, enginesOfSettings } from '../results/engines';
import { damageRoutes, hasFiles, isDatabaseLost, setAside } from './damaged-chats';
import { createProducts, type ProductOptions, type Products } from './products';

export interface OpenOptions extends Omit<ProductOptions, 'reader' | 'engines'> {
  programs: string;
  engines?: Partial<Engines>;
}

/**
 * Chat and Create. Damaged chats are kept apart, and new ones begun. While a full disk or chats of a
 * newer version keep them from being opened, each request says so and tries again.
 */
export async function openProducts(options: OpenOptions): Promise<Omit<Products, 'sweep'> & { engines: Engines }> {
  const reader = createDocumentReader(options.programs);
  const readText = async (html: Buffer) => (await reader.read('html', html)).text;
  const engines: Engines = { ...enginesOfSettings(readText), ...options.engines };
  const tools: ProductOptions = { ...options, reader, engines };

  let opened: Products | undefined;
  const queue = createSerialQueue();
  const products = async () =>
    opened ??
    queue.run('', async () => {
      opened ??= await openKept(tools);
      return opened;
    });
  const { routes } = await products().catch((error: unknown) => {
    console.error(sentence(error));
    return withoutChats(tools);
  });
  const whenOpen = Object.entries(routes).map(([name, known]): [string, typeof known] => [
    name,
    async (asked) => ((await products()).routes[name] ?? known)(asked),
  ]);
  return {
    engines,
    routes: { ...Object.fromEntries(whenOpen), ...damageRoutes(options.store) },
    endings: { named: (headers) => opened?.endings.named(headers) ?? null },
    forget: async (account) => (await products()).forget(account),
    close() {
      opened?.close();
      reader.close();
    },
  };
}

async function openKept(options: ProductOptions): Promise<Products> {
  const { store } = options;
  if (await isDatabaseLost(store)) await setAside(store);
  const open = async () => createProducts(openDatabase(store.path('chats.db'), !(await hasFiles(store))), options);
  const products = await open().catch(async (error: unknown) => {
    if (!isDamage(error)) throw error;
    await setAside(store);
    return open();
  });
  void products.sweep().catch((error: unknown) => console.error(error));
  return products;
}

/** On a database in memory and a folder that is there, to know which requests there are. */
async function withoutChats(options: ProductOptions): Promise<Products> {
  const store = { ...options.store, path: () => options.store.path() };
  const products = await createProducts(openDatabase(':memory:'), { ...options, store });
  products.close();
  return products;
}
