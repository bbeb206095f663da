/** The texts of questions, in the languages of channels. */
export interface PermissionCopy {
  allowOnce: string;
  deny: string;
  allowAlways: string;
  allowAlwaysProject: string;
  allowAlwaysHere: string;
  allowAlwaysUser: string;
}

export type PermissionLocale = 'en' | 'zh';

/** Of the channel's setting `locale`, such as "zh-CN". */
export function readPermissionLocale(locale: string | undefined): PermissionLocale {
  return /^zh\b/i.test(locale ?? '') ? 'zh' : 'en';
}

export const PERMISSION_COPY: Readonly<Record<PermissionLocale, PermissionCopy>> = {
  en: {
    allowOnce: 'Allow',
    deny: 'Deny',
    allowAlways: 'Always allow',
    allowAlwaysProject: 'Always allow in this project',
    allowAlwaysHere: 'Always allow in this conversation',
    allowAlwaysUser: 'Always allow for this user',
  },
  zh: {
    allowOnce: '允许',
    deny: '拒绝',
    allowAlways: '始终允许',
    allowAlwaysProject: '在此项目中始终允许',
    allowAlwaysHere: '在此对话中始终允许',
    allowAlwaysUser: '对此用户始终允许',
  },
};

/** What members write. The first word of each is the one that questions name. */
export const ANSWER_WORDS: Readonly<
  Record<PermissionLocale, Readonly<Record<'yes' | 'always' | 'no', readonly string[]>>>
> = {
  // Many answer in the language in which they talk to the agent.
  en: {
    yes: 'yes y ok okay yeah yep sure 👍 ja oui sí si sim да はい 네'.split(' '),
    always: ['always'],
    no: 'no n nope 👎 nein nee non não нет いいえ 아니요'.split(' '),
  },
  zh: { yes: ['是', '好', '允许'], always: ['始终'], no: ['否', '不', '拒绝'] },
};
