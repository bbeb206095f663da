/*
 * Builds three sections of the settings table as plain data, for telemetry, outbound correlation
 * and reviews. Nothing is read, checked or sent here: `settingsSchema.ts` places the sections
 * under its top-level keys, and types, dotted keys and defaults follow from there. Each section
 * passes `workspaceRestricted` as its last argument, and that mark covers everything below, so a
 * setting added inside needs no mark of its own. A setting without a `default` gives undefined
 * from `getDefaultValue`, so what happens then is up to its reader.
 */
import {
  atNextStart,
  checkedByReader,
  choice,
  flag,
  map,
  number,
  section,
  text,
} from '../settingDefinition.ts';

/** All of it decides what leaves the machine, so no project may have a say. */
export const telemetrySettings = section(
  'Telemetry',
  'Figures and traces for your own collector.',
  {
    enabled: flag('Telemetry', 'Send telemetry.', { requiresRestart: true, default: false }),
    otlpEndpoint: text('Endpoint', 'Address of the collector.', atNextStart),
    otlpProtocol: choice<'grpc' | 'http', 'grpc'>(
      'Protocol',
      'How the collector is spoken to.',
      [
        { value: 'grpc', label: 'gRPC' },
        { value: 'http', label: 'HTTP' },
      ],
      { requiresRestart: true, default: 'grpc' },
    ),
    otlpTracesEndpoint: text('Traces endpoint', 'Address for traces.', atNextStart),
    otlpLogsEndpoint: text('Logs endpoint', 'Address for log records.', atNextStart),
    otlpMetricsEndpoint: text('Metrics endpoint', 'Address for metrics.', atNextStart),
    outfile: text('Output file', 'Write telemetry to this file instead.', atNextStart),
    logPrompts: flag('Log prompts', 'Include the text of prompts.', atNextStart),
    includeSensitiveSpanAttributes: flag(
      'Contents in traces',
      'Include contents in traces.',
      atNextStart,
    ),
    sensitiveSpanAttributeMaxLength: number(
      'Content length',
      'Characters up to which a content is included.',
      { requiresRestart: true, default: 65_536, accepts: checkedByReader },
    ),
    userId: text('User id', 'The user that telemetry names.', atNextStart),
    resourceAttributes: map<string>(
      'Attributes',
      'Attributes of everything that is sent.',
      atNextStart,
    ),
    usageEndpoint: text(
      'Usage endpoint',
      'Address of the usage service. Without it nothing is sent.',
      atNextStart,
    ),
    usageStatistics: flag('Usage statistics', 'Send usage figures to the usage service.', {
      requiresRestart: true,
      default: true,
    }),
  },
  { workspaceRestricted: true },
);

/**
 * Both switches are off when no scope sets them. The merged settings then hold nothing for them,
 * and `getDefaultValue('outboundCorrelation.propagateTraceContext')` is what gives false. They
 * differ in when a change counts: the trace context carries `requiresRestart`, so a running
 * session does not follow it, while the switch for headers has no such mark. Moved to another
 * section, either would lose the workspace restriction unless that section has it too.
 */
export const outboundCorrelationSettings = section(
  'Outbound correlation',
  'What requests to others tell about this session.',
  {
    allowDynamicHeaderValues: flag('Session values in headers', 'Fill placeholders in headers.', {
      default: false,
    }),
    propagateTraceContext: flag('Trace context', 'Hand the trace on to shell commands.', {
      requiresRestart: true,
      default: false,
    }),
  },
  { workspaceRestricted: true },
);

/** The reviewed repository must not decide how it is reviewed. */
export const reviewSettings = section(
  'Review',
  'How pull requests are reviewed.',
  {
    attribution: flag('Attribution', 'Say in posted reviews who wrote them.', { default: true }),
    comment: flag('Post reviews', 'Post a review without being asked.', { default: false }),
    effort: text(
      'Effort',
      'How thorough a review is: "low", "medium" or "high". "auto" takes medium for pull requests and low for everything else.',
    ),
    severityFloor: text('Severity floor', 'The least severe finding that is reported.'),
    sandbox: text('Sandbox', 'How commands of the reviewed code are contained.'),
    reverseAuditRounds: number('Audit rounds', 'Rounds that look for missed findings.'),
    approachRounds: number('Approach rounds', 'Rounds that question the approach.'),
  },
  { workspaceRestricted: true },
);
