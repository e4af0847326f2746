import { createHash, X509Certificate } from 'node:crypto';
import { connect, createServer } from 'node:tls';
import { expect, test } from 'vitest';
import { makeCertificate } from './certificate';

test('a TLS client that trusts the certificate accepts the host, and no other', async () => {
  const { key, cert, publicKeyHash } = makeCertificate('app.varnok.localhost');
  const server = createServer({ key, cert }, (socket) => socket.end('hello'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = server.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  const read = (servername: string) =>
    new Promise<string>((resolve, reject) => {
      const socket = connect({ port, host: '127.0.0.1', servername, ca: cert });
      socket.on('data', (data) => resolve(data.toString())).on('error', reject);
    });
  await expect(read('app.varnok.localhost')).resolves.toBe('hello');
  await expect(read('other.localhost')).rejects.toThrow(/altnames/);
  server.close();

  const publicKey = new X509Certificate(cert).publicKey.export({ type: 'spki', format: 'der' });
  expect(publicKeyHash).toBe(createHash('sha256').update(publicKey).digest('base64'));
  expect(makeCertificate('app.varnok.localhost').publicKeyHash).not.toBe(publicKeyHash);
});
