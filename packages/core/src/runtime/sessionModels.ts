/** What child processes of a session learn about its model. */
export interface SessionModel {
  model: string;
  /** Tells two providers of one model id apart without showing the endpoint. */
  identity: string;
}

const models = new Map<string, SessionModel>();

export function registerSessionModel(sessionId: string, model: SessionModel): void {
  models.set(sessionId, model);
}

export function readSessionModel(sessionId: string): SessionModel | undefined {
  return models.get(sessionId);
}

export function unregisterSessionModel(sessionId: string): void {
  models.delete(sessionId);
}
