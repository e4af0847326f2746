import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';

export interface Certificate {
  /** Private key and certificate, in PEM form. */
  key: string;
  cert: string;
  /** SHA-256 of the public key in Base64, by which Chromium is told to trust it. */
  publicKeyHash: string;
}

/**
 * A certificate for one host name. It lives as long as the process and is written
 * nowhere, so nobody else can ever answer in the name of the application.
 */
export function makeCertificate(host: string): Certificate {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const subjectPublicKey = publicKey.export({ type: 'spki', format: 'der' });
  const name = sequence(set(sequence(COMMON_NAME, element(UTF8_STRING, Buffer.from(host)))));
  const body = sequence(
    element(VERSION, integer(Buffer.from([2]))),
    // A leading 0x40 keeps the number positive and its length fixed.
    integer(Buffer.concat([Buffer.from([0x40]), randomBytes(15)])),
    ECDSA_WITH_SHA256,
    name,
    sequence(
      element(UTC_TIME, Buffer.from('200101000000Z')),
      element(GENERALIZED_TIME, Buffer.from('99991231235959Z')),
    ),
    name,
    subjectPublicKey,
    element(EXTENSIONS, sequence(sequence(SUBJECT_ALT_NAME, octets(sequence(element(DNS_NAME, Buffer.from(host))))))),
  );
  const signature = sign('sha256', body, privateKey);
  // The leading zero says that no bits of the last byte are unused.
  const der = sequence(body, ECDSA_WITH_SHA256, element(BIT_STRING, Buffer.concat([Buffer.from([0]), signature])));
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${der.toString('base64').replace(/.{64}/g, '$&\n')}\n-----END CERTIFICATE-----\n`,
    publicKeyHash: createHash('sha256').update(subjectPublicKey).digest('base64'),
  };
}

// Tags of DER elements; the last three are numbered by the place where they stand.
const BIT_STRING = 0x03;
const UTF8_STRING = 0x0c;
const UTC_TIME = 0x17;
const GENERALIZED_TIME = 0x18;
const VERSION = 0xa0;
const EXTENSIONS = 0xa3;
const DNS_NAME = 0x82;

const COMMON_NAME = Buffer.from('0603550403', 'hex');
const SUBJECT_ALT_NAME = Buffer.from('0603551d11', 'hex');
const ECDSA_WITH_SHA256 = Buffer.from('300a06082a8648ce3d040302', 'hex');

function element(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

const sequence = (...parts: Buffer[]) => element(0x30, ...parts);
const set = (...parts: Buffer[]) => element(0x31, ...parts);
const integer = (value: Buffer) => element(0x02, value);
const octets = (value: Buffer) => element(0x04, value);
