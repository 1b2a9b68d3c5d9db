// Tells when to ask for the survey, and stores the answers.
export const settings = address => ({ remoteConfigAddress: address + '/configuration', surveyDatabaseAddress: address + '/database' });

export const routes = {
  'GET /configuration': () => ({ body: { survey_enabled: true, survey_version_current: 1, survey_count_until_show_default: 3, survey_remind_last_minute_difference: 48 } }),
  'PUT /database/surveys/:key': ({ body }) => ({ body: JSON.parse(body()) }),
};
