import { expect, test } from 'vitest';
import { normalizeAddress, splitLogin } from './web-address';

test.each([
  ['localhost:3000', 'http://localhost:3000/'],
  ['127.0.0.1/app?a=1', 'http://127.0.0.1/app?a=1'],
  [' example.com/Docs ', 'https://example.com/Docs'],
  ['bücher.example/neu', 'https://xn--bcher-kva.example/neu'],
  ['HTTPS://example.com', 'https://example.com/'],
  ['file:///tmp/a.html', 'file:///tmp/a.html'],
  ['readme', undefined],
  ['my file.txt', undefined],
  ['/home/me/a.html', undefined],
  ['example.com:port', undefined],
  ['http://', undefined],
  ['javascript:alert(1)', undefined],
  [`example.com/${'a'.repeat(5000)}`, undefined],
])('%j means %j', (typed, url) => {
  expect(normalizeAddress(typed)).toBe(url);
});

test.each([
  ['http://a%40b:w%3Ard@localhost:4310/today', 'http://localhost:4310/today', { username: 'a@b', password: 'w:rd' }],
  ['https://ada:100%@example.com', 'https://example.com/', { username: 'ada', password: '100%' }],
  ['https://example.com/@ada:word', 'https://example.com/@ada:word', undefined],
  ['file:///tmp/a.html', 'file:///tmp/a.html', undefined],
])('%j is shown without a password', (url, address, login) => {
  expect(splitLogin(url)).toEqual({ address, login });
});
