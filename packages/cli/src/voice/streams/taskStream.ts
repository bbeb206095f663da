import { createTaskRecognition } from '../serviceProtocol/taskRecognition.ts';
import { openRecognition } from './recognitionStream.ts';
import type { OpenVoiceStream } from './voiceStream.ts';

export const openVoiceStream: OpenVoiceStream = (config, callbacks, options) =>
  openRecognition(createTaskRecognition(config), config, callbacks, options, {
    closedBeforeStart: 'Voice stream closed before it started.',
    closedUnexpectedly:
      'Voice stream connection closed unexpectedly. Transcript may be incomplete.',
  });
