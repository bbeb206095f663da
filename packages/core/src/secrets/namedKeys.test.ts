import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { rememberKeysIn } from './namedKeys.ts';
import { hideUsedKeys } from './usedKeys.ts';

test.each<[unknown, string]>([
  [{ mcpServers: { a: { args: ['--api-key', 'argument-0123456789'] } } }, 'argument-0123456789'],
  [{ channels: { a: { token: 'channel-0123456789' } } }, 'channel-0123456789'],
  [{ headers: { Authorization: 'Bearer header-0123456789' } }, 'header-0123456789'],
  [['https://host/?token=query-0123456789'], 'query-0123456789'],
  [{ proxy: 'http://bob:Pr0xy-pass@host:80' }, 'Pr0xy-pass'],
  [{ DATABASE_URL: 'postgres://me:s3cretpw99@db/shop' }, 's3cretpw99'],
  [{ DB_PASSWORD: 'correcthorse42' }, 'correcthorse42'],
  [{ MYSQL_PWD: 'korrekt7pferd' }, 'korrekt7pferd'],
  [{ SMTP_PASSWORD: 'correct-horse-battery-staple' }, 'correct-horse-battery-staple'],
  [{ BORG_PASSPHRASE: 'richtig pferd batterie klammer' }, 'richtig pferd batterie klammer'],
  [{ MNEMONIC: 'legal winner thank year wave' }, 'legal winner thank year wave'],
  [{ BW_SESSION: 'u+9Zk3PqX7vYt2Rm5Ws8Nf1==' }, 'u+9Zk3PqX7vYt2Rm5Ws8Nf1=='],
  [{ OP_SESSION_me: 'Jx3Ua9Zk3PqX7vYt2Rm5Ws8' }, 'Jx3Ua9Zk3PqX7vYt2Rm5Ws8'],
  [{ API_KEYS: 'first9Zk3PqX7vYt2,second' }, 'first9Zk3PqX7vYt2,second'],
  [{ DB_DSN: 'app:g0pher-9pw@tcp(db:3306)/shop' }, 'g0pher-9pw'],
  [{ GMAIL_APP_PASSWORD: 'abcd efgh ijkl mnop' }, 'abcd efgh ijkl mnop'],
  [{ LDAP_BINDPW: 'Xk7-mQ9vB2zR4t' }, 'Xk7-mQ9vB2zR4t'],
  [{ BW_SESSION: 'Zk3mP9xQ2vL7tR5w+N8yB1c==' }, 'Zk3mP9xQ2vL7tR5w+N8yB1c=='],
  [{ SHOP_DB: 'Server=db;User Id=sa;Password=Xk7mQ9vB2!;Encrypt=True' }, 'Xk7mQ9vB2!'],
  [{ MYSQL_DSN: 'shop:Rk7mQ9vB2zz@tcp(db:3306)/shop' }, 'Rk7mQ9vB2zz'],
  [
    { ERRORS_DSN: 'https://8e3ac09be2d14c55a1b2c3d4e5f60718@errors.example/42' },
    '8e3ac09be2d14c55a1b2c3d4e5f60718',
  ],
  [{ SESSION_COOKIE: 'theme=dark; sid=x7Kq9LmN2pQr4StUv6Wx' }, 'x7Kq9LmN2pQr4StUv6Wx'],
  [
    { SONAR_LOGIN: '0a1b2c3d4e5f60718293a4b5c6d7e8f901234567' },
    '0a1b2c3d4e5f60718293a4b5c6d7e8f901234567',
  ],
  [
    { STORE: 'https://files.example/a?se=2026&sig=Zq8Rt9Xw3Lm5Vb8NaB1cD2eF3' },
    'Zq8Rt9Xw3Lm5Vb8NaB1cD2eF3',
  ],
  [{ ORACLE: 'shop/Tig3r-Paw8wiP@db:1521/XE' }, 'Tig3r-Paw8wiP'],
])('the key in %j is known', (settings, key) => {
  expect(hideUsedKeys(key)).toBe(key);
  rememberKeysIn(settings);
  expect(hideUsedKeys(key)).toBe('[redacted]');
});

test('what is no key stays readable', () => {
  const folder = mkdtempSync(join(tmpdir(), 'run-u9BG5n-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const names = {
    command: `sign --key-folder=${folder}`,
    model: 'large-model-20260101',
    keyFile: '/etc/ssl/own-0123456789.pem',
    password: 'postgres1',
    SESSION_COOKIE: 'shop_session_of_2026',
    LOGIN: 'anna-maria.huber-2',
    ACTION: 'docker/setup-buildx-action2b@v3',
    IMAGE: 'library/postgres-with-extensions17@sha256:0123456789abcdef',
    DESKTOP_SESSION: 'plasma wayland',
    TERM_SESSION_ID: 'w0t0p0:0123456789-abcdef',
    clientSecret: '${CLIENT_SECRET_OF_SHOP}',
  };
  rememberKeysIn(names);
  expect(hideUsedKeys(JSON.stringify(names))).toBe(JSON.stringify(names));
});
