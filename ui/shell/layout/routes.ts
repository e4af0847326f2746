export type Product = 'Chat' | 'Create' | 'Code';

/** Every product's route, in the order of the product menus. */
export const productRoutes: readonly (readonly [product: Product, route: string])[] = [
  ['Chat', '/chat'],
  ['Create', '/create'],
  ['Code', '/code'],
];

const settingsSectionIds = [
  'general',
  'notifications',
  'account',
  'usage',
  'code',
  'appearance',
  'permissions',
  'instructions',
  'mcp',
  'appshots',
  'advanced',
  'about',
] as const;
export type SettingsSectionId = (typeof settingsSectionIds)[number];

const sections = new Map<string, SettingsSectionId>([
  ...settingsSectionIds.map((id) => [id, id] as const),
  ['profile', 'account'],
  ['security', 'account'],
  ['connections', 'mcp'],
]);

const CONVERSATION = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

/** A route without its query. */
export const pathOf = (route: string) => route.split('?')[0] ?? '';

/** The settings page of a path; an alias keeps its address. */
export function settingsSectionOf(path: string): SettingsSectionId | null {
  return sections.get(/^\/settings\/([a-z]+)$/.exec(path)?.[1] ?? '') ?? null;
}

export function productOf(path: string): Product | null {
  return productRoutes.find(([, route]) => route === path)?.[0] ?? null;
}

export const isAppRoute = (path: string) => productOf(path) !== null || settingsSectionOf(path) !== null;

/** A chat route that may be stored and come back to, or nothing for anything else. */
export function normalizeChatRoute(route: string | null): string | null {
  if (route !== '/chat' && !route?.startsWith('/chat?')) return null;
  const base = 'https://page.invalid';
  if (!URL.canParse(route, base)) return null;
  const { origin, pathname, hash, search, searchParams } = new URL(route, base);
  if (origin !== base || pathname !== '/chat' || hash) return null;
  if ([...searchParams.keys()].some((key) => key !== 'c')) return null;
  const conversation = searchParams.get('c') ?? '';
  if (CONVERSATION.test(conversation)) return `/chat?c=${conversation}`;
  return search ? null : '/chat';
}
