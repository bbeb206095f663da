import { createRealtimeRecognition } from '../serviceProtocol/realtimeRecognition.ts';
import { openRecognition } from './recognitionStream.ts';
import type { OpenVoiceStream } from './voiceStream.ts';

export const openTarnAsrRealtimeStream: OpenVoiceStream = (config, callbacks, options) =>
  openRecognition(createRealtimeRecognition(config), config, callbacks, options, {
    closedBeforeStart: 'Tarn ASR realtime connection closed.',
    closedUnexpectedly:
      'Tarn ASR realtime connection closed unexpectedly. Transcript may be incomplete.',
  });
