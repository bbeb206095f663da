/** What a review did not check, so that nobody takes silence for consent. */
import type { PlanReport } from '../diff/planTypes.ts';
import {
  type Bilingual,
  chunksOf,
  describeChunkGap,
  repositoryContextGate,
  sameInBoth,
  testPlanGate,
} from './composeGates.ts';
import type { ReviewState } from './composeInputs.ts';
import { judgeTests, type ReviewEvidence } from './evidence.ts';
import { markdownField } from './inertMarkdown.ts';

/**
 * Joins what the six helpers below and the two gates have to say, in the order written here. A
 * helper with nothing to report gives an empty array, so its spread adds no entry. The gates give
 * one wording, which sameInBoth puts under both languages.
 */
export function listUnchecked(
  plan: PlanReport,
  evidence: ReviewEvidence,
  { cannotTell, contextUnavailable }: Pick<ReviewState, 'cannotTell' | 'contextUnavailable'>,
): Bilingual[] {
  return [
    ...describeReading(plan, evidence),
    ...describeScope(plan),
    ...describeFiles(plan),
    ...describeRuns(evidence),
    ...describeClaims(plan, evidence),
    ...describeLinting(evidence),
    ...(contextUnavailable
      ? [
          {
            en: 'What others have said about the change could not be read.',
            zh: '无法读取已有讨论。',
          },
        ]
      : []),
    ...cannotTell.map(entry => ({
      en: `Could not be decided: ${markdownField(entry)}`,
      zh: `无法判定：${markdownField(entry)}`,
    })),
    ...repositoryContextGate(plan).map(sameInBoth),
    ...testPlanGate(evidence.testPlan).map(sameInBoth),
  ];
}

function describeReading(plan: PlanReport, { coverage }: ReviewEvidence): Bilingual[] {
  // Without coverage there are no counts to go by, so one general sentence stands for the whole
  // reading and the parts below are left out.
  if (!coverage) {
    return [
      {
        en: 'One reader went through the change; how much of it was read is not measured.',
        zh: '改动由一位评审通读，阅读范围未经度量。',
      },
    ];
  }
  const { uncovered, missing, gaps, stop, unreviewedLayers } = coverage;
  const found: Bilingual[] = [];
  if (uncovered.length > 0) {
    const { phrase, phraseZh, plural } = describeChunkGap(
      chunksOf(uncovered, plan.chunks),
      plan.chunks,
    );
    // The phrase opens the English sentence, so its first letter is raised and the rest is left as
    // it is.
    const start = phrase.charAt(0).toUpperCase() + phrase.slice(1);
    found.push({
      en: `${start} ${plural ? 'were' : 'was'} not read in full.`,
      zh: `${phraseZh}未被完整阅读。`,
    });
  }
  if (missing.length > 0) {
    const keys = missing.slice(0, 10).map(({ key }) => `\`${key}\``);
    // With 12 missing reviewers, 10 keys are named and the mark follows; with exactly 10 the
    // lengths are equal and the list stands complete.
    const more = missing.length > keys.length ? ', …' : '';
    found.push({
      en: `Reviewers without a report that counts: ${keys.join(', ')}${more}.`,
      zh: `未给出有效报告的评审：${keys.join('、')}${more}。`,
    });
  }
  if (stop)
    found.push({ en: markdownField(stop.entry, 600), zh: markdownField(stop.entryZh, 600) });
  if (unreviewedLayers.length > 0) {
    const layers = unreviewedLayers.join(', ');
    found.push({
      en: `Layers nobody has walked through: ${layers}.`,
      zh: `未走查的层：${layers}。`,
    });
  }
  // Gaps come last, one entry for each. An agent's words are not translated here, so the same text
  // serves both languages.
  return [
    ...found,
    ...gaps.map(({ agent, gap }) =>
      sameInBoth(`${markdownField(agent, 80)}: ${markdownField(gap)}`),
    ),
  ];
}

/** Earlier rounds have read the rest, or the user himself. */
function describeScope({ incremental }: PlanReport): Bilingual[] {
  // Only a plan with an incremental scope has an anchor commit to name; any other gives no entry.
  if (!incremental?.scope) return [];
  const commit = `\`${incremental.scope.anchor.slice(0, 10)}\``;
  return [
    {
      en: `Not read again in this round: what the change held up to ${commit}.`,
      zh: `本轮未重新阅读 ${commit} 及之前的改动。`,
    },
  ];
}

function describeFiles({ notSeen = [], files, baseFetchFailed }: PlanReport): Bilingual[] {
  const binary = files.filter(file => file.binary).map(({ path }) => markdownField(path));
  // Seven paths give the first five and an ellipsis, while five or fewer are simply joined. It
  // expects paths that have already been through markdownField, as both callers see to.
  const name = (paths: readonly string[]) =>
    paths.length > 5 ? `${paths.slice(0, 5).join(', ')}, …` : paths.join(', ');
  return [
    ...(notSeen.length > 0
      ? [
          {
            en: `Not captured: ${name(notSeen.map(({ path }) => markdownField(path)))}.`,
            zh: `未纳入评审：${name(notSeen.map(({ path }) => markdownField(path)))}。`,
          },
        ]
      : []),
    ...(binary.length > 0
      ? [{ en: `Binary files: ${name(binary)}.`, zh: `二进制文件：${name(binary)}。` }]
      : []),
    ...(baseFetchFailed
      ? [
          {
            en: 'The base branch could not be fetched, so the change was compared with an old state of it.',
            zh: '无法获取目标分支，改动与其旧状态进行了比较。',
          },
        ]
      : []),
  ];
}

function describeRuns(evidence: ReviewEvidence): Bilingual[] {
  const { buildTest } = evidence;
  // A run without buildTest lands here too, since undefined is not 'npm'. The lengths are added
  // because either list is enough: two builds and no tests make 2, pass this check, and get the
  // sentence about tests further down.
  if (buildTest?.toolchain !== 'npm' || buildTest.build.length + buildTest.test.length === 0) {
    return [{ en: 'Nothing was built or tested here.', zh: '此处未进行构建或测试。' }];
  }
  // An absent finished stays undefined, and since the check below asks for false, such a run
  // counts as cut short only by its timeouts.
  const { test, timedOut, notBuilt = [], finished } = buildTest;
  const found: Bilingual[] = [];
  if (notBuilt.length > 0) {
    const names = notBuilt
      .slice(0, 5)
      .map(it => markdownField(it))
      .join(', ');
    found.push({ en: `Could not be built: ${names}.`, zh: `无法构建：${names}。` });
  }
  // The branches exclude each other, so at most one sentence about tests is added. A run that was
  // cut short is reported as such before judgeTests is asked.
  if (test.length === 0) found.push({ en: 'No tests ran here.', zh: '此处未运行测试。' });
  else if (finished === false || timedOut.length > 0) {
    found.push({ en: 'Not all tests ran to their end.', zh: '并非所有测试都已运行完毕。' });
  } else if (judgeTests(evidence) === 'unknown') {
    found.push({
      en: 'Tests fail, and it is not known whether they pass without the change.',
      zh: '有测试失败，但不清楚在没有本次改动时是否通过。',
    });
  }
  return found;
}

/** What the author says about the change, in words and by tests. */
function describeClaims(plan: PlanReport, { buildTest, ...evidence }: ReviewEvidence): Bilingual[] {
  const hasNewTests = plan.files.some(({ kind }) => kind === 'test');
  // Without a build result the chain gives undefined, and Boolean turns that, like a length of 0,
  // into false.
  const hasRun = Boolean(buildTest?.test.length);
  return [
    ...(hasRun && hasNewTests && !evidence.testEfficacy
      ? [
          {
            en: 'Whether the changed tests notice the change was not tried.',
            zh: '未验证改动的测试能否发现本次改动。',
          },
        ]
      : []),
    ...(plan.prNumber !== undefined && !evidence.testPlan
      ? [
          {
            en: 'What the description claims about files and tests was not compared with them.',
            zh: '未核对描述中关于文件和测试的说法。',
          },
        ]
      : []),
  ];
}

function describeLinting({ scriptLint }: ReviewEvidence): Bilingual[] {
  // No result at all differs from a result with three empty lists: the first is reported, the
  // second gives no entry.
  if (!scriptLint) return [{ en: 'No linter has run.', zh: '未运行任何检查工具。' }];
  const { skipped, errored, deferred } = scriptLint;
  // The order decides which five are named. findCap in verdict.ts looks at errored and skipped
  // only, so a deferred file is listed here without holding back an approval.
  const left = [...skipped, ...errored, ...deferred];
  if (left.length === 0) return [];
  const names = left.slice(0, 5).map(({ path, tool }) => `${markdownField(path)} (${tool})`);
  const more = left.length > names.length ? ', …' : '';
  return [
    { en: `Not linted: ${names.join(', ')}${more}.`, zh: `未检查：${names.join('、')}${more}。` },
  ];
}
