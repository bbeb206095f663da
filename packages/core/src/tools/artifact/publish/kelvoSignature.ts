import { createHmac } from 'node:crypto';

export interface KelvoCredentials {
  accessKeyId: string;
  accessKeySecret: string;
  /** Belongs to credentials that end after a while. */
  securityToken?: string;
}

export interface KelvoPutParameters {
  bucket: string;
  key: string;
  contentMd5: string;
  contentType: string;
  date: string;
  acl?: string;
  credentials: KelvoCredentials;
}

/** The two names of a value may mix: the key's id from one, its secret from the other. */
export function kelvoCredentialsFromEnv(
  env: Readonly<Record<string, string | undefined>> = process.env,
): KelvoCredentials | undefined {
  const accessKeyId = env['KELVO_ACCESS_KEY_ID'] || env['OSTREL_CLOUD_ACCESS_KEY_ID'];
  const accessKeySecret = env['KELVO_ACCESS_KEY_SECRET'] || env['OSTREL_CLOUD_ACCESS_KEY_SECRET'];
  const securityToken = env['KELVO_SESSION_TOKEN'] || env['OSTREL_CLOUD_SECURITY_TOKEN'];
  if (!accessKeyId || !accessKeySecret) return undefined;
  return { accessKeyId, accessKeySecret, ...(securityToken && { securityToken }) };
}

/** The request must carry the vendor headers and exactly the other values that were signed. */
export function signKelvoPut(parameters: KelvoPutParameters): {
  authorization: string;
  headers: Record<string, string>;
} {
  const { bucket, key, contentMd5, contentType, date, acl, credentials } = parameters;
  const { accessKeyId, accessKeySecret, securityToken } = credentials;
  const headers: Record<string, string> = {
    ...(acl && { 'x-kelvo-object-acl': acl }),
    ...(securityToken && { 'x-kelvo-security-token': securityToken }),
  };
  const signed = [
    'PUT',
    contentMd5,
    contentType,
    date,
    ...Object.keys(headers)
      .sort()
      .map(name => `${name}:${headers[name]}`),
    `/${bucket}/${key}`,
  ].join('\n');
  const signature = createHmac('sha1', accessKeySecret).update(signed, 'utf8').digest('base64');
  return { authorization: `KELVO ${accessKeyId}:${signature}`, headers };
}
